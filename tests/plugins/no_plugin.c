/* A library that has nothing to do with the engine. */
int answer(void)
{
    return 42;
}
