// The Fourier transforms that units share: one for each length.
#include "system/systemi.h"

ZIRK_RESULT SystemI::getFFT(int length, FFT **fft)
{
    ZIRK_REQUIRE(fft, ZIRK_ERR_BAD_ARGUMENT);
    *fft = nullptr;
    SystemCrit lock(this, CRIT_FFT);
    for (FFT *each : mFFTList)
        if (each->size() == length)
        {
            *fft = each;
            return ZIRK_OK;
        }
    Owned<FFT> added = make<FFT>();
    ZIRK_REQUIRE(added, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(added->init(length));
    ZIRK_TRY(mFFTList.pushFront(added.get()));
    *fft = added.release();
    return ZIRK_OK;
}

void SystemI::releaseFFTs()
{
    while (FFT *fft = mFFTList.first())
        PoolDelete()(fft);
}
