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
    Owned<FFT> newFFT = make<FFT>();
    ZIRK_REQUIRE(newFFT, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(newFFT->init(length));
    ZIRK_TRY(mFFTList.pushFront(newFFT.get()));
    *fft = newFFT.release();
    return ZIRK_OK;
}

void SystemI::releaseFFTs()
{
    while (FFT *fft = mFFTList.first())
        PoolDelete()(fft);
}
