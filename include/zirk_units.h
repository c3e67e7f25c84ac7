/* The parameters of the built-in DSP units (System::createDSPByType): one list for each type. Use the names as `index`
   in DSP::setParameterFloat, setParameterInt, setParameterBool and setParameterData. Parameters take floats, unless the
   comment names another type. DSP::getParameterInfo returns the name, type, range and default of each. */
#ifndef ZIRK_UNITS_H
#define ZIRK_UNITS_H

/* ZIRK_DSP_TYPE_OSCILLATOR: generates a tone or noise.
   Note: if you play the unit again, it continues in the middle of its wave, which clicks. Call DSP::reset first to
   start the wave anew. */
enum
{
    /* int, the waveform: 0 = sine (default), 1 = square, 2 = rising saw, 3 = falling saw, 4 = triangle, 5 = noise. */
    ZIRK_DSP_OSCILLATOR_OSCILLATOR_TYPE,
    /* 1 to 22000 Hz, 220 by default. Square and triangle sound an octave lower. */
    ZIRK_DSP_OSCILLATOR_FREQUENCY,
    ZIRK_DSP_OSCILLATOR_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_LOWPASS: a low-pass filter with 24 dB per octave and resonance. Changes of the cutoff are smooth, so
   this is the filter to muffle the game in a pause menu. */
enum
{
    ZIRK_DSP_LOWPASS_CUTOFF_FREQ, /* 10 to 22000 Hz, 5000 by default */
    /* 1 to 10, 1 by default. The level at the cutoff frequency is -3 dB at 1, +9 dB at 2, +21 dB at 4 and +37 dB at
       10. */
    ZIRK_DSP_LOWPASS_RESONANCE,
    ZIRK_DSP_LOWPASS_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_ITLOWPASS: the low-pass filter of IT music modules. Changes of the cutoff are not smoothed and may
   click. */
enum
{
    ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ, /* 1 to 22000 Hz, 5000 by default */
    ZIRK_DSP_ITLOWPASS_RESONANCE,   /* 1 to 127, 1 by default */
    ZIRK_DSP_ITLOWPASS_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_HIGHPASS: a high-pass filter with 12 dB per octave and resonance. */
enum
{
    ZIRK_DSP_HIGHPASS_CUTOFF_FREQ, /* 10 to 22000 Hz, 5000 by default */
    ZIRK_DSP_HIGHPASS_RESONANCE,   /* 1 to 10, 1 by default: how much louder the cutoff frequency becomes */
    ZIRK_DSP_HIGHPASS_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_ECHO: repeats the sound, softer each time. The repeats clip at full scale. */
enum
{
    ZIRK_DSP_ECHO_DELAY,     /* 1 to 5000 ms, 500 by default */
    ZIRK_DSP_ECHO_FEEDBACK,  /* the level of each repeat: 0 to 100 % of the previous repeat, 50 by default */
    ZIRK_DSP_ECHO_DRY_LEVEL, /* the level of the original sound: -80 to 10 dB, 0 by default */
    ZIRK_DSP_ECHO_WET_LEVEL, /* the level of the repeats: -80 to 10 dB, 0 by default */
    /* int, how the echo changes to a new delay: 0 (default) crossfades. 1 moves there within 20,000 samples, which
       bends the pitch in the meantime. 2 and 3 jump, which clicks. */
    ZIRK_DSP_ECHO_DELAY_CHANGE_MODE,
    ZIRK_DSP_ECHO_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_FADER: applies the volume of channels and groups. */
enum
{
    ZIRK_DSP_FADER_GAIN,         /* -80 to 10 dB, 0 by default */
    ZIRK_DSP_FADER_OVERALL_GAIN, /* data, read only: a ZIRK_DSP_PARAMETER_OVERALLGAIN */
    ZIRK_DSP_FADER_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_FLANGE: mixes the sound with a copy whose short delay swings. The copy clips at twice full scale. */
enum
{
    ZIRK_DSP_FLANGE_MIX,   /* the share of the copy: 0 to 100 %, 50 by default */
    ZIRK_DSP_FLANGE_DEPTH, /* how far the delay swings: 0.01 to 1, 1 by default */
    ZIRK_DSP_FLANGE_RATE,  /* how fast the delay swings: 0 to 20 Hz, 0.1 by default */
    ZIRK_DSP_FLANGE_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_DISTORTION: distorts the sound. */
enum
{
    ZIRK_DSP_DISTORTION_LEVEL, /* 0 (none) to 1, 0.5 by default */
    ZIRK_DSP_DISTORTION_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_NORMALIZE: makes quiet sound louder, up to full scale. */
enum
{
    /* The time until the full gain is reached after a loud sound: 0 to 20000 ms, 5000 by default. Below 100 ms the gain
       follows each wave, which distorts the sound. */
    ZIRK_DSP_NORMALIZE_FADE_IN_TIME,
    ZIRK_DSP_NORMALIZE_THRESHOLD,   /* 0 to 1, 0.1 by default: the gain is never higher than 1 / threshold */
    ZIRK_DSP_NORMALIZE_MAXIMUM_AMP, /* the highest gain, as a factor: 0 to 100000, 20 by default */
    ZIRK_DSP_NORMALIZE_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_LIMITER: keeps the signal below a ceiling. */
enum
{
    ZIRK_DSP_LIMITER_RELEASE_TIME,   /* how fast the gain returns after a loud sound: 1 to 1000 ms, 10 by default */
    ZIRK_DSP_LIMITER_CEILING,        /* -12 to 0 dB, 0 by default */
    ZIRK_DSP_LIMITER_MAXIMIZER_GAIN, /* how far quiet sound is raised: 0 to 12 dB, 0 by default */
    ZIRK_DSP_LIMITER_LINKED_MODE,    /* bool, false by default: whether all channels get the same gain */
    ZIRK_DSP_LIMITER_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_PARAMEQ: raises or lowers one frequency band. */
enum
{
    ZIRK_DSP_PARAMEQ_CENTER_FREQ,  /* the centre of the band: 20 to 22000 Hz, 8000 by default */
    ZIRK_DSP_PARAMEQ_OCTAVE_RANGE, /* the width of the band: 0.2 to 5 octaves, 1 by default */
    /* -30 to 30 dB, 0 by default. The band changes by twice this value. To set exact values, use a peak filter of
       ZIRK_DSP_TYPE_MULTIBAND_EQ. */
    ZIRK_DSP_PARAMEQ_FREQUENCY_GAIN,
    ZIRK_DSP_PARAMEQ_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_PITCHSHIFT: changes the pitch without changing the speed. The sound gets about 3 dB louder (3.5 dB at a
   pitch of 1). To compensate this, call DSP::setWetDryMix(1, 0.667f, 0). */
enum
{
    ZIRK_DSP_PITCHSHIFT_PITCH, /* 0.5 (an octave lower) to 2 (an octave higher), 1 by default */
    /* The window in samples: 256 to 4096, a power of two, 1024 by default. With longer windows, tones warble
       less, but attacks are blurred more. The sound is delayed by the length of the window. Changes click. */
    ZIRK_DSP_PITCHSHIFT_FFT_SIZE,
    ZIRK_DSP_PITCHSHIFT_OVERLAP, /* no effect: always 4 */
    /* The largest number of channels that is shifted: 1 to 16, or 0 (default) for as many as the mixer has. Sounds with
       more channels pass unchanged. */
    ZIRK_DSP_PITCHSHIFT_MAX_CHANNELS,
    ZIRK_DSP_PITCHSHIFT_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_CHORUS: mixes the sound with copies whose delays swing. The copies clip at twice full scale. */
enum
{
    /* 0 (only the original) to 100 (all copies are mixed in), 100 by default. In between, stereo sound leans to the
       left. */
    ZIRK_DSP_CHORUS_MIX,
    ZIRK_DSP_CHORUS_RATE,  /* how fast the delays swing: 0 to 20 Hz, 0.8 by default */
    ZIRK_DSP_CHORUS_DEPTH, /* how far the delays swing: 0 to 100 %, 3 by default */
    ZIRK_DSP_CHORUS_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_ITECHO: the echo of IT music modules, with separate delays for left and right. All other channels pass
   unchanged. */
enum
{
    ZIRK_DSP_ITECHO_WET_DRY_MIX, /* 0 (only the original) to 100 (only the echo), 50 by default */
    ZIRK_DSP_ITECHO_FEEDBACK,    /* the level of each repeat: 0 to 100 % of the previous repeat, 50 by default */
    ZIRK_DSP_ITECHO_LEFT_DELAY,  /* 1 to 2000 ms, 500 by default. A new delay on either side ends the current echo */
    ZIRK_DSP_ITECHO_RIGHT_DELAY, /* 1 to 2000 ms, 500 by default */
    ZIRK_DSP_ITECHO_PAN_DELAY,   /* no effect: only there because IT modules set it; 0 or 1 */
    ZIRK_DSP_ITECHO_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_COMPRESSOR: makes loud sound quieter. It follows the power of the signal: a sine at full scale counts
   as -3 dB. */
enum
{
    ZIRK_DSP_COMPRESSOR_THRESHOLD,    /* the level above which the sound gets quieter: -60 to 0 dB, 0 by default */
    ZIRK_DSP_COMPRESSOR_RATIO,        /* 1 to 50, 2.5 by default: at 2, each 2 dB above the threshold become 1 dB */
    ZIRK_DSP_COMPRESSOR_ATTACK,       /* how fast the gain falls: 0.1 to 500 ms, 20 by default */
    ZIRK_DSP_COMPRESSOR_RELEASE,      /* how fast the gain returns: 10 to 5000 ms, 200 by default */
    ZIRK_DSP_COMPRESSOR_MAKE_UP_GAIN, /* the volume after compression: -30 to 30 dB, 0 by default */
    /* data, a ZIRK_DSP_PARAMETER_SIDECHAIN: whether the unit follows the level of the sidechain, not of the input. */
    ZIRK_DSP_COMPRESSOR_USE_SIDECHAIN,
    /* bool, true by default: whether all channels get the same gain, calculated from the sum of their powers. So a
       sound that is equally loud on two sides counts 3 dB more than on one. */
    ZIRK_DSP_COMPRESSOR_LINKED,
    ZIRK_DSP_COMPRESSOR_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_SFXREVERB: the reverb of a room. The first 12 parameters are those of ZIRK_REVERB_PROPERTIES. They read
   back their old values until the mixer has applied the new ones, in its next block. */
enum
{
    ZIRK_DSP_SFXREVERB_DECAY_TIME,  /* 100 to 20000 ms, 1500 by default */
    ZIRK_DSP_SFXREVERB_EARLY_DELAY, /* the delay of the first reflections: 0 to 300 ms, 20 by default */
    ZIRK_DSP_SFXREVERB_LATE_DELAY,  /* how much later the reverb itself begins: 0 to 100 ms, 40 by default */
    /* The frequency above which ZIRK_DSP_SFXREVERB_HF_DECAY_RATIO applies: 20 to 20000 Hz, 5000 by default. */
    ZIRK_DSP_SFXREVERB_HF_REFERENCE,
    /* The decay time of high frequencies: 10 to 100 % of ZIRK_DSP_SFXREVERB_DECAY_TIME, 50 by default. Values from 100
       to 200 all work as 100. */
    ZIRK_DSP_SFXREVERB_HF_DECAY_RATIO,
    ZIRK_DSP_SFXREVERB_DIFFUSION,           /* how much the echoes blur: 0 to 100 %, 100 by default */
    ZIRK_DSP_SFXREVERB_DENSITY,             /* 0 (few resonances, sounds metallic) to 100 %, 100 by default */
    ZIRK_DSP_SFXREVERB_LOW_SHELF_FREQUENCY, /* 20 to 1000 Hz, 250 by default */
    ZIRK_DSP_SFXREVERB_LOW_SHELF_GAIN,      /* the gain below the low shelf frequency: -48 to 12 dB, 0 by default */
    ZIRK_DSP_SFXREVERB_HIGH_CUT,            /* the cutoff of a low-pass filter: 20 to 20000 Hz, 20000 by default */
    ZIRK_DSP_SFXREVERB_EARLY_LATE_MIX,      /* 0 (only early reflections) to 100 % (only late reverb), 50 by default */
    ZIRK_DSP_SFXREVERB_WET_LEVEL,           /* the level of the reverb: -80 to 20 dB, -6 by default */
    ZIRK_DSP_SFXREVERB_DRY_LEVEL,           /* the level of the original sound: -80 to 20 dB, 0 by default */
    ZIRK_DSP_SFXREVERB_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_LOWPASS_SIMPLE: a gentle low-pass filter that needs little processor time. Changes of the cutoff are
   not smoothed, and may click when the filter opens wide. */
enum
{
    ZIRK_DSP_LOWPASS_SIMPLE_CUTOFF_FREQ, /* 10 to 22000 Hz, 5000 by default */
    ZIRK_DSP_LOWPASS_SIMPLE_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_DELAY: delays each channel by its own time. No delay is longer than ZIRK_DSP_DELAY_MAX_DELAY, which is
   only 10 ms by default. So for longer delays, set this parameter first. Changes are not smoothed and click;
   ZIRK_DSP_TYPE_ECHO crossfades. */
enum
{
    ZIRK_DSP_DELAY_DELAY_CH0,      /* 0 to 10000 ms, 0 by default; the 15 indices after this are channels 1 to 15 */
    ZIRK_DSP_DELAY_MAX_DELAY = 16, /* the longest delay that there is memory for: 1 to 10000 ms, 10 by default */
    ZIRK_DSP_DELAY_NUM_PARAMETERS = 17
};

/* ZIRK_DSP_TYPE_TREMOLO: makes the volume swing. */
enum
{
    ZIRK_DSP_TREMOLO_FREQUENCY, /* how fast the volume swings: 0.01 to 20 Hz, 5 by default */
    ZIRK_DSP_TREMOLO_DEPTH,     /* how far the volume swings: 0 (not at all) to 1 (down to silence), 1 by default */
    ZIRK_DSP_TREMOLO_SHAPE,     /* 0 (triangle) to 1 (sine), 0 by default */
    ZIRK_DSP_TREMOLO_SKEW,      /* where the peak lies in the cycle: -1 to 1, 0 by default */
    ZIRK_DSP_TREMOLO_DUTY,      /* how much of each cycle is loud: 0 to 1, 0.5 by default */
    ZIRK_DSP_TREMOLO_SQUARE,    /* how flat the shape is: 0 to 1 (square), 0 by default */
    /* 0 to 1: jumps once to this place in the cycle when you set it; 0 (default) does not jump. */
    ZIRK_DSP_TREMOLO_PHASE,
    ZIRK_DSP_TREMOLO_SPREAD, /* how far the phase differs from speaker to speaker: -1 to 1, 0 by default */
    ZIRK_DSP_TREMOLO_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_SEND: copies the signal to a ZIRK_DSP_TYPE_RETURN unit, where it is heard one mixer block later. For a
   copy without this delay, use DSP::addInput. */
enum
{
    ZIRK_DSP_SEND_RETURN_ID,    /* int: the ZIRK_DSP_RETURN_ID of the return unit; -1 (default) for none */
    ZIRK_DSP_SEND_SEND_LEVEL,   /* a linear gain: 0 to 10, 1 by default */
    ZIRK_DSP_SEND_OVERALL_GAIN, /* data, read only: a ZIRK_DSP_PARAMETER_OVERALLGAIN */
    ZIRK_DSP_SEND_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_RETURN: plays what ZIRK_DSP_TYPE_SEND units send to it.
   Note: the input of a return unit is not heard. In the chain of a group it cuts off everything that the group plays,
   so give it a group of its own. */
enum
{
    ZIRK_DSP_RETURN_ID, /* int, read only: the ID to set as ZIRK_DSP_SEND_RETURN_ID */
    /* int, a ZIRK_SPEAKERMODE: the channels that the unit receives; 0 for the mixer's. */
    ZIRK_DSP_RETURN_IN_SPEAKER_MODE,
    ZIRK_DSP_RETURN_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_HIGHPASS_SIMPLE: a gentle high-pass filter that needs little processor time. Changes of the cutoff are
   not smoothed and may click. */
enum
{
    ZIRK_DSP_HIGHPASS_SIMPLE_CUTOFF_FREQ, /* 10 to 22000 Hz, 1000 by default */
    ZIRK_DSP_HIGHPASS_SIMPLE_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_PAN: places the sound among the speakers. By default the sound is spread over all speakers. To hear it
   from one direction, reduce ZIRK_DSP_PAN_SURR_EXTENT. For stereo sound, also set ZIRK_DSP_PAN_STEREO_SURROUND_MODE to
   0. If the mixer is stereo, also set this mode to 0 for a pan unit in the chain of a group: mono sounds reach the
   group as stereo.
   Note: if you add or remove the unit while mono sound plays, filters and echoes after it click. */
enum
{
    ZIRK_DSP_PAN_PANNING_MODE,    /* int, the output: 0 = mono, 1 = stereo, 2 = surround (default) */
    ZIRK_DSP_PAN_STEREO_POSITION, /* for stereo output: -100 (left) to 100 (right), 0 by default */
    ZIRK_DSP_PAN_SURR_DIRECTION,  /* -180 to 180 degrees, 0 (front) by default; positive is to the right */
    ZIRK_DSP_PAN_SURR_EXTENT,     /* how wide the sound is spread: 0 to 360 degrees, 360 by default */
    /* Turns the channels of the sound inside its extent, which stays where it is: -180 to 180 degrees, 0 by default. */
    ZIRK_DSP_PAN_SURR_ROTATION,
    ZIRK_DSP_PAN_SURR_LFE_LEVEL, /* the level of the low-frequency channel: -80 to 20 dB, 0 by default */
    /* int, for stereo sound and surround output: 0 spreads the sound over the extent. 1 (default) places the left and
       the right channel as two points. Only ZIRK_DSP_PAN_SURR_STEREO_SEPARATION and _AXIS move these; direction, extent
       and rotation have no effect. */
    ZIRK_DSP_PAN_STEREO_SURROUND_MODE,
    ZIRK_DSP_PAN_SURR_STEREO_SEPARATION, /* the angle between left and right: -180 to 180 degrees, 60 by default */
    ZIRK_DSP_PAN_SURR_STEREO_AXIS,       /* the middle between left and right: -180 to 180 degrees, 0 by default */
    ZIRK_DSP_PAN_SURR_SPEAKERS_ENABLED,  /* int: a bit for each ZIRK_SPEAKER that may play; all by default */
    ZIRK_DSP_PAN_3D_POSITION,            /* data: a ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI */
    ZIRK_DSP_PAN_3D_ROLLOFF,             /* int: a ZIRK_DSP_PAN_3D_ROLLOFF_TYPE, 0 by default */
    ZIRK_DSP_PAN_3D_MIN_DISTANCE,        /* distance from which on the sound gets softer, 1 by default */
    ZIRK_DSP_PAN_3D_MAX_DISTANCE,        /* distance from which on the sound gets no softer, 20 by default */
    /* int, the diameter of the source, which makes the sound wider when the source is near: 0 = twice the minimum
       distance (default), 1 = ZIRK_DSP_PAN_3D_SOUND_SIZE, 2 = a point. */
    ZIRK_DSP_PAN_3D_EXTENT_MODE,
    ZIRK_DSP_PAN_3D_SOUND_SIZE,       /* the diameter of the source, for extent mode 1; 0 by default */
    ZIRK_DSP_PAN_3D_MIN_EXTENT,       /* the least width, for extent mode 1: 0 to 360 degrees, 0 by default */
    ZIRK_DSP_PAN_3D_PAN_BLEND,        /* 0 (2D, default) to 1 (3D: placed by ZIRK_DSP_PAN_3D_POSITION) */
    ZIRK_DSP_PAN_LFE_UPMIX_ENABLED,   /* int: 1 gives the low-frequency speaker a part of all sounds; 0 by default */
    ZIRK_DSP_PAN_OVERALL_GAIN,        /* data, read only: a ZIRK_DSP_PARAMETER_OVERALLGAIN */
    ZIRK_DSP_PAN_OUTPUT_SPEAKER_MODE, /* int, a ZIRK_SPEAKERMODE for surround output; 0 (default) for the mixer's */
    /* 0 (around the listener, default) to 1 (above). Negative values, down to -1, only act on sounds that have height
       channels: they move these channels down to the speakers around the listener. In 7.1.4, a sound half-way up is 3
       dB quieter than at both ends. */
    ZIRK_DSP_PAN_HEIGHT_BLEND,
    ZIRK_DSP_PAN_ATTENUATION_RANGE, /* data: a ZIRK_DSP_PARAMETER_ATTENUATION_RANGE */
    /* bool: true (default) uses ZIRK_DSP_PAN_3D_MIN_DISTANCE and _MAX_DISTANCE, false uses
       ZIRK_DSP_PAN_ATTENUATION_RANGE. */
    ZIRK_DSP_PAN_OVERRIDE_RANGE,
    ZIRK_DSP_PAN_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_THREE_EQ: an equaliser with three bands. */
enum
{
    ZIRK_DSP_THREE_EQ_LOW_GAIN,       /* -80 to 10 dB, 0 by default */
    ZIRK_DSP_THREE_EQ_MID_GAIN,       /* -80 to 10 dB, 0 by default */
    ZIRK_DSP_THREE_EQ_HIGH_GAIN,      /* -80 to 10 dB, 0 by default */
    ZIRK_DSP_THREE_EQ_LOW_CROSSOVER,  /* between the low and the middle band: 10 to 22000 Hz, 400 by default */
    ZIRK_DSP_THREE_EQ_HIGH_CROSSOVER, /* between the middle and the high band: 10 to 22000 Hz, 4000 by default */
    /* int, dB per octave: 0 is 12, 1 (default) is 24, 2 is 48. Changes click. */
    ZIRK_DSP_THREE_EQ_SLOPE,
    ZIRK_DSP_THREE_EQ_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_FFT: measures the spectrum. The sound passes unchanged. */
enum
{
    ZIRK_DSP_FFT_SIZE, /* int, the window in samples: 128 to 16384, a power of two, 2048 by default */
    /* int, the window's shape: 0 = rectangle, 1 = triangle, 2 = Hamming (default), 3 = Hann, 4 = Blackman,
       5 = Blackman-Harris. */
    ZIRK_DSP_FFT_TYPE,
    /* The lower end of the band that RMS and CENTROID measure: 0 to 22000 Hz, 0 by default. */
    ZIRK_DSP_FFT_BAND_START_FREQ,
    /* The upper end of the band that RMS and CENTROID measure: 0 to 22000 Hz, 22000 by default. */
    ZIRK_DSP_FFT_BAND_STOP_FREQ,
    ZIRK_DSP_FFT_SPECTRUM_DATA, /* data, read only: a ZIRK_DSP_PARAMETER_FFT */
    ZIRK_DSP_FFT_RMS,      /* read only: the level in the band, all channels together, so stereo measures 3 dB more */
    ZIRK_DSP_FFT_CENTROID, /* read only: the centroid of the spectrum in the band, in Hz, of the first channel */
    /* bool: true measures each block immediately, false (default) one block later. */
    ZIRK_DSP_FFT_IMMEDIATE_MODE,
    ZIRK_DSP_FFT_DOWNMIX_MODE, /* int: 0 (default) measures each channel, 1 measures a mono mix */
    ZIRK_DSP_FFT_CHANNEL,      /* int: the only channel to measure; -1 (default) for all */
    ZIRK_DSP_FFT_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_LOUDNESS_METER: measures the loudness. The sound passes unchanged.
   Note: the integrated loudness is known after half a second. For a very short sound, such as one spoken word, it can
   be wrong by 3 dB: loop such sounds for some seconds. */
enum
{
    /* int: 1 (default) measures, 0 pauses. -3 restarts the integrated loudness, -2 the true peak, -1 both. */
    ZIRK_DSP_LOUDNESS_METER_STATE,
    /* data: 32 floats, how much each channel counts. By default the first three channels count 1, the fourth (low
       frequencies) 0, the next four (surround) 1.41, and all others 0. For quad, set your own. */
    ZIRK_DSP_LOUDNESS_METER_WEIGHTS,
    ZIRK_DSP_LOUDNESS_METER_LOUDNESS, /* data, read only: a ZIRK_DSP_LOUDNESS_METER_INFO_TYPE */
    ZIRK_DSP_LOUDNESS_METER_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_CONVOLUTIONREVERB: the reverb of a real room, from a recorded impulse response. By default only the
   reverb is heard: to hear the original sound too, raise the dry level.
   Note: an impulse response that was recorded at full scale makes the sound about 20 dB louder, so lower the wet level.
   Note: the block size of the mixer (System::setDSPBufferSize) must be a power of two, as the default of 512 is.
   Otherwise setting an impulse response fails with ZIRK_ERR_NOT_SUPPORTED. */
enum
{
    /* data, 16-bit integers: the number of channels, then the interleaved samples. Null removes the response. */
    ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE,
    ZIRK_DSP_CONVOLUTIONREVERB_WET_LEVEL, /* the level of the reverb: -80 to 0 dB, 0 by default */
    ZIRK_DSP_CONVOLUTIONREVERB_DRY_LEVEL, /* the level of the original sound: -80 to 0 dB, -80 by default */
    ZIRK_DSP_CONVOLUTIONREVERB_LINKED,    /* bool, true by default: the reverb gets a mono mix. Changes may click */
    ZIRK_DSP_CONVOLUTIONREVERB_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_CHANNELMIX: sets a gain and a target for each channel. */
enum
{
    /* int, the output: 0 = like the input (default), 1 = mono, 2 = stereo, 3 = quad, 4 = 5.1, 5 = 7.1, 6 = everything
       in the low-frequency channel, 7 = 7.1.4. */
    ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT,
    /* The gain of input channel 0: -80 to 10 dB, 0 by default. The 31 indices after this are channels 1 to 31. */
    ZIRK_DSP_CHANNELMIX_CHANNEL_GAIN,
    /* int, the output channel for input channel 0: 0 to 31. The 31 indices after this are channels 1 to 31. By default
       each channel keeps its place. */
    ZIRK_DSP_CHANNELMIX_CHANNEL_MAPPING = 33,
    ZIRK_DSP_CHANNELMIX_NUM_PARAMETERS = 65
};

/* ZIRK_DSP_TYPE_TRANSCEIVER: sends sound to units that are not connected to it, over 32 numbered channels. */
enum
{
    ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, /* bool: true sends, false (default) receives */
    ZIRK_DSP_TRANSCEIVER_LEVEL,         /* the level of what is sent or received: -80 to 10 dB, 0 by default */
    ZIRK_DSP_TRANSCEIVER_CHANNEL,       /* int: the channel to send to or to receive from: 0 to 31, 0 by default */
    /* int, the channels to send: -1 = like the input (default), 0 = mono, 1 = stereo, 2 = surround. */
    ZIRK_DSP_TRANSCEIVER_SPEAKER_MODE,
    ZIRK_DSP_TRANSCEIVER_OVERALL_GAIN, /* data, read only: a ZIRK_DSP_PARAMETER_OVERALLGAIN */
    ZIRK_DSP_TRANSCEIVER_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_OBJECTPAN: gives the sound to the output as a 3D object, if the output can place objects itself. For
   other outputs, the sound is mixed onto the speakers. */
enum
{
    ZIRK_DSP_OBJECTPAN_3D_POSITION,     /* data: a ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI */
    ZIRK_DSP_OBJECTPAN_3D_ROLLOFF,      /* int: a ZIRK_DSP_PAN_3D_ROLLOFF_TYPE, 0 by default */
    ZIRK_DSP_OBJECTPAN_3D_MIN_DISTANCE, /* distance from which on the sound gets softer, 1 by default */
    ZIRK_DSP_OBJECTPAN_3D_MAX_DISTANCE, /* distance from which on the sound gets no softer, 20 by default */
    /* int, the diameter of the source, which makes the sound wider when the source is near: 0 = twice the minimum
       distance (default), 1 = ZIRK_DSP_OBJECTPAN_3D_SOUND_SIZE, 2 = a point. */
    ZIRK_DSP_OBJECTPAN_3D_EXTENT_MODE,
    ZIRK_DSP_OBJECTPAN_3D_SOUND_SIZE,   /* the diameter of the source, for extent mode 1; 0 by default */
    ZIRK_DSP_OBJECTPAN_3D_MIN_EXTENT,   /* the least width, for extent mode 1: 0 to 360 degrees, 0 by default */
    ZIRK_DSP_OBJECTPAN_OVERALL_GAIN,    /* data, read only: a ZIRK_DSP_PARAMETER_OVERALLGAIN */
    ZIRK_DSP_OBJECTPAN_OUTPUT_GAIN,     /* a linear gain: 0 to 20, 1 by default */
    ZIRK_DSP_OBJECTPAN_ATTENUATION_RNG, /* data: a ZIRK_DSP_PARAMETER_ATTENUATION_RANGE */
    /* bool: true (default) uses ZIRK_DSP_OBJECTPAN_3D_MIN_DISTANCE and _MAX_DISTANCE, false uses
       ZIRK_DSP_OBJECTPAN_ATTENUATION_RNG. */
    ZIRK_DSP_OBJECTPAN_OVERRIDE_RANGE,
    ZIRK_DSP_OBJECTPAN_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_MULTIBAND_EQ: five filters, A to E, one after the other. Each has the four parameters that A has. */
enum
{
    /* int, the type of the filter. 0 = off, the default of B to E. Low-pass: 13 = 6 dB per octave, 1 = 12 dB (default
       of A), 2 = 24 dB, 3 = 48 dB. High-pass: 14 = 6 dB per octave, 4 = 12 dB, 5 = 24 dB, 6 = 48 dB. 7 = low shelf, 8 =
       high shelf, 9 = peak, 10 = band-pass, 11 = notch, 12 = all-pass. The corner of type 14 lies an octave above the
       frequency that you set. */
    ZIRK_DSP_MULTIBAND_EQ_A_FILTER,
    ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY, /* 20 to 22000 Hz, 8000 by default */
    ZIRK_DSP_MULTIBAND_EQ_A_Q,         /* 0.1 to 10, 0.707 by default */
    ZIRK_DSP_MULTIBAND_EQ_A_GAIN,      /* of shelves and peaks: -30 to 30 dB, 0 by default */
    ZIRK_DSP_MULTIBAND_EQ_B_FILTER,
    ZIRK_DSP_MULTIBAND_EQ_C_FILTER = 8,
    ZIRK_DSP_MULTIBAND_EQ_D_FILTER = 12,
    ZIRK_DSP_MULTIBAND_EQ_E_FILTER = 16,
    ZIRK_DSP_MULTIBAND_EQ_NUM_PARAMETERS = 20
};

/* ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS: compresses or expands three frequency bands, A to C. Each has the eight parameters
   that A has. The output clips at twice full scale. */
enum
{
    ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, /* between A and B: 20 to 22000 Hz, 400 by default */
    ZIRK_DSP_MULTIBAND_DYNAMICS_UPPER_FREQUENCY, /* between B and C: 20 to 22000 Hz, 4000 by default */
    /* bool, true by default: whether all channels get the same gain, calculated from the level of their sum. In the
       sum, what is equal on both sides counts 6 dB more, and what is opposite cancels out. */
    ZIRK_DSP_MULTIBAND_DYNAMICS_LINKED,
    /* data, a ZIRK_DSP_PARAMETER_SIDECHAIN: whether the unit follows the level of the sidechain, not of the input. */
    ZIRK_DSP_MULTIBAND_DYNAMICS_SIDECHAIN,
    /* int: 0 = off, 1 = compress upwards, 2 = compress downwards (default), 3 = expand upwards, 4 = expand downwards (a
       gate). */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE,
    /* A gain for the level that is compared with the threshold; the sound itself does not change: -30 to 30 dB, 0 by
       default. */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_GAIN,
    /* -80 to 0, -5 by default. Set twice the threshold that you want in dB: -20 for a threshold of -10 dB. At -80 the
       threshold is silence: a band that is compressed downwards is then not heard. */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_THRESHOLD,
    /* 1 to 50, 2.5 by default. For compression, 13.5 is a ratio of 2:1, 20 is 4:1, and 26 works as a limiter. Above 26,
       louder input gives quieter output. */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO,
    /* How fast the gain follows a level that rises: 0.1 to 1000 ms, 20 by default. If the mode is 1 (compress upwards)
       or 4 (a gate), this is the time for a level that falls: the gate closes within this time. */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_ATTACK,
    /* How fast the gain returns: 10 to 5000 ms, 100 by default. A gate opens in this time. */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_RELEASE,
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_GAIN_MAKE_UP, /* the volume of the band: -30 to 30 dB, 0 by default */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_RESPONSE,     /* data, read only: a ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE */
    ZIRK_DSP_MULTIBAND_DYNAMICS_B_MODE,
    ZIRK_DSP_MULTIBAND_DYNAMICS_C_MODE = 20,
    ZIRK_DSP_MULTIBAND_DYNAMICS_NUM_PARAMETERS = 28
};

#endif
