// Tells the leak sanitizer to ignore leaks in libraries that only tests use: libvorbisenc does not free a part of each
// 5.1 set-up.
extern "C" const char *__lsan_default_suppressions()
{
    return "leak:libvorbisenc.so";
}
