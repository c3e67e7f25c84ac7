// What libraries that only tests use forget to free, for the leak sanitizer: libvorbisenc a part of each 5.1 set-up.
extern "C" const char *__lsan_default_suppressions()
{
    return "leak:libvorbisenc.so";
}
