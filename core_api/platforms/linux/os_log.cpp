// Writes log lines to standard error and to the log file. Any thread may write, even while another thread opens or
// closes the file.
#include "runtime/debug.h"
#include "runtime/os.h"
#include "runtime/strings.h"

#include <atomic>
#include <fcntl.h>
#include <unistd.h>

static std::atomic<int> gLogFile = -1; // file descriptor; -1: no log file

static void writeText(int file, const char *text)
{
    // Writes the whole line with one call, so that the lines of several threads don't mix.
    if (write(file, text, ZIRK_strlen(text)) < 0)
    {
        // A failure can't be reported: this is the log itself.
    }
}

void ZIRK_OS_Debug_Write(const char *text)
{
    writeText(STDERR_FILENO, text);
}

void ZIRK_OS_Debug_Output(const char *format, ...)
{
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    ZIRK_vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    ZIRK_OS_Debug_Write(text);
}

bool ZIRK_OS_LogFile_Open(const char *name)
{
    const int file = open(name, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (file < 0)
        return false;
    int oldFile = -1;
    if (gLogFile.compare_exchange_strong(oldFile, file))
        return true;
    // Other threads may be writing to the old file. So the new file gets the old descriptor number, which stays valid
    // for them.
    dup3(file, oldFile, O_CLOEXEC);
    close(file);
    return true;
}

void ZIRK_OS_LogFile_Write(const char *text)
{
    writeText(gLogFile, text);
}

void ZIRK_OS_LogFile_Close()
{
    const int file = gLogFile.exchange(-1);
    if (file >= 0)
        close(file);
}
