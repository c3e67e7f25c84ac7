/* A host in plain C against the installed engine: plays a tone into nothing, out of a block of memory of its own, with
   the log in a file and a thread of its own beside it. */
#include <zirk.h>
#include <zirk_os.h>

#include <stdio.h>
#include <string.h>

#define CHECK(call)                                                                                                    \
    if ((call) != ZIRK_OK)                                                                                             \
    return printf("failed: %s\n", #call), 1

static char memory[16 << 20];

static ZIRK_RESULT count(void *rounds)
{
    __atomic_add_fetch((int *)rounds, 1, __ATOMIC_SEQ_CST);
    return ZIRK_OK;
}

/* "[LOG] System::name : message" with the name padded to 40 characters. */
static int logIsWhole(const char *name)
{
    char line[512] = "";
    FILE *file = fopen(name, "r");
    int closed = 0;
    while (file && fgets(line, sizeof line, file))
        closed |= !strcmp(line, "[LOG] SystemI::closeInternal                   : Closed.\n");
    if (file)
        fclose(file);
    return closed;
}

int main(void)
{
    int rounds = 0, bytes = -1;
    ZIRK_OS_THREAD *thread = NULL;
    ZIRK_SYSTEM *system = NULL;
    ZIRK_DSP *tone = NULL;
    ZIRK_CHANNEL *channel = NULL;
    ZIRK_BOOL playing = 0;

    CHECK(ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_LOG, ZIRK_DEBUG_MODE_FILE, NULL, "host.log"));
    CHECK(ZIRK_Memory_Initialize(memory, sizeof memory, NULL, NULL, NULL, 0));
    CHECK(ZIRK_OS_Thread_Create("counter", count, &rounds, 0, ZIRK_THREAD_PRIORITY_MEDIUM, 0, &thread));
    CHECK(ZIRK_System_Create(&system, ZIRK_VERSION));
    CHECK(ZIRK_System_SetOutput(system, ZIRK_OUTPUTTYPE_NOSOUND_NRT));
    CHECK(ZIRK_System_Init(system, 8, ZIRK_INIT_NORMAL, NULL));
    CHECK(ZIRK_System_CreateDSPByType(system, ZIRK_DSP_TYPE_OSCILLATOR, &tone));
    CHECK(ZIRK_System_PlayDSP(system, tone, NULL, 0, &channel));
    for (int i = 0; i < 10; i++)
        CHECK(ZIRK_System_Update(system));
    CHECK(ZIRK_Channel_IsPlaying(channel, &playing));
    CHECK(ZIRK_Channel_Stop(channel));
    CHECK(ZIRK_DSP_Release(tone));
    CHECK(ZIRK_System_Release(system));
    while (!__atomic_load_n(&rounds, __ATOMIC_SEQ_CST))
        ZIRK_OS_Time_Sleep(1);
    CHECK(ZIRK_OS_Thread_Destroy(thread));
    CHECK(ZIRK_Memory_GetStats(&bytes, NULL, 1));
    if (!playing || bytes != 0 || !logIsWhole("host.log"))
        return printf("playing %d, %d bytes left, log %d\n", playing, bytes, logIsWhole("host.log")), 1;
    return 0;
}
