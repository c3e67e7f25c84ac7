/* A host in plain C against the installed engine: plays a tone into nothing. */
#include <zirk.h>

#include <stdio.h>

#define CHECK(call)                                                                                                    \
    if ((call) != ZIRK_OK)                                                                                             \
    return printf("failed: %s\n", #call), 1

int main(void)
{
    ZIRK_SYSTEM *system = NULL;
    ZIRK_DSP *tone = NULL;
    ZIRK_CHANNEL *channel = NULL;
    ZIRK_BOOL playing = 0;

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
    return playing ? 0 : 1;
}
