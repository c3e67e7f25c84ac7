/* The parameters of the built-in units, by their place: what DSP::setParameterFloat and its like take as index. They
   are called as DSP::getParameterInfo calls them, which also tells their types and defaults. */
#ifndef ZIRK_UNITS_H
#define ZIRK_UNITS_H

/* ZIRK_DSP_TYPE_OSCILLATOR: a tone. Played again it goes on in the middle of its wave, and clicks: DSP::reset starts
   that anew. */
enum
{
    ZIRK_DSP_OSCILLATOR_OSCILLATOR_TYPE, /* 0 sine, 1 square, 2 saw up, 3 saw down, 4 triangle, 5 noise */
    ZIRK_DSP_OSCILLATOR_FREQUENCY,       /* 1 to 22000 Hz; square and triangle sound an octave lower */
    ZIRK_DSP_OSCILLATOR_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_LOWPASS: a low-pass with resonance. It glides to a new cutoff: the one for a pause menu. */
enum
{
    ZIRK_DSP_LOWPASS_CUTOFF_FREQ, /* 10 to 22000 Hz */
    ZIRK_DSP_LOWPASS_RESONANCE,   /* 1 to 10: the cutoff comes out with -3 dB at 1, +9 at 2, +21 at 4, +37 at 10 */
    ZIRK_DSP_LOWPASS_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_ITLOWPASS: the low-pass of IT modules. It jumps to a new cutoff, and may click. */
enum
{
    ZIRK_DSP_ITLOWPASS_CUTOFF_FREQ, /* 1 to 22000 Hz */
    ZIRK_DSP_ITLOWPASS_RESONANCE,   /* 1 to 127 */
    ZIRK_DSP_ITLOWPASS_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_HIGHPASS: a high-pass with resonance. */
enum
{
    ZIRK_DSP_HIGHPASS_CUTOFF_FREQ, /* 10 to 22000 Hz */
    ZIRK_DSP_HIGHPASS_RESONANCE,   /* 1 to 10 */
    ZIRK_DSP_HIGHPASS_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_ECHO: repeats that die away. What is louder than full scale is clipped in them. */
enum
{
    ZIRK_DSP_ECHO_DELAY,             /* 1 to 5000 ms */
    ZIRK_DSP_ECHO_FEEDBACK,          /* 0 to 100 % */
    ZIRK_DSP_ECHO_DRY_LEVEL,         /* -80 to 10 dB */
    ZIRK_DSP_ECHO_WET_LEVEL,         /* -80 to 10 dB */
    ZIRK_DSP_ECHO_DELAY_CHANGE_MODE, /* how a new delay comes in: 0 fades; 1 glides there within 20,000 samples, which
                                        bends the pitch meanwhile; 2 and 3 jump, and click */
    ZIRK_DSP_ECHO_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_FADER: the volume of channels and groups. */
enum
{
    ZIRK_DSP_FADER_GAIN,         /* -80 to 10 dB */
    ZIRK_DSP_FADER_OVERALL_GAIN, /* ZIRK_DSP_PARAMETER_OVERALLGAIN, read only */
    ZIRK_DSP_FADER_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_FLANGE: a copy with a short, swinging delay. What is louder than twice full scale is clipped in it. */
enum
{
    ZIRK_DSP_FLANGE_MIX,   /* 0 to 100 % */
    ZIRK_DSP_FLANGE_DEPTH, /* 0.01 to 1 */
    ZIRK_DSP_FLANGE_RATE,  /* 0 to 20 Hz */
    ZIRK_DSP_FLANGE_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_DISTORTION: bends the signal. */
enum
{
    ZIRK_DSP_DISTORTION_LEVEL, /* 0 to 1 */
    ZIRK_DSP_DISTORTION_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_NORMALIZE: makes quiet sound louder. */
enum
{
    ZIRK_DSP_NORMALIZE_FADE_IN_TIME, /* 0 to 20000 ms to full gain; less than 100 distorts, since the gain then follows
                                        each wave */
    ZIRK_DSP_NORMALIZE_THRESHOLD,    /* 0 to 1: quieter sound is raised by no more than 1 / threshold */
    ZIRK_DSP_NORMALIZE_MAXIMUM_AMP,  /* 0 to 100000: the highest gain */
    ZIRK_DSP_NORMALIZE_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_LIMITER: keeps the signal under a ceiling. */
enum
{
    ZIRK_DSP_LIMITER_RELEASE_TIME,   /* 1 to 1000 ms */
    ZIRK_DSP_LIMITER_CEILING,        /* -12 to 0 dB */
    ZIRK_DSP_LIMITER_MAXIMIZER_GAIN, /* 0 to 12 dB */
    ZIRK_DSP_LIMITER_LINKED_MODE,    /* bool: all channels together */
    ZIRK_DSP_LIMITER_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_PARAMEQ: lifts or lowers a band. */
enum
{
    ZIRK_DSP_PARAMEQ_CENTER_FREQ,    /* 20 to 22000 Hz */
    ZIRK_DSP_PARAMEQ_OCTAVE_RANGE,   /* 0.2 to 5 */
    ZIRK_DSP_PARAMEQ_FREQUENCY_GAIN, /* -30 to 30 dB; the band changes by twice as much. The peak of the multiband
                                        equaliser does what it says */
    ZIRK_DSP_PARAMEQ_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_PITCHSHIFT: changes the pitch and keeps the speed. The sound gets about 3 dB louder, at pitch 1 3.5 dB:
   DSP::setWetDryMix(1, 0.667f, 0) takes that back. */
enum
{
    ZIRK_DSP_PITCHSHIFT_PITCH,        /* 0.5, an octave down, to 2, an octave up */
    ZIRK_DSP_PITCHSHIFT_FFT_SIZE,     /* 256 to 4096, a power of two: more smear less. It delays the sound by as many
                                         samples, and clicks when it changes */
    ZIRK_DSP_PITCHSHIFT_OVERLAP,      /* 4, whatever is set */
    ZIRK_DSP_PITCHSHIFT_MAX_CHANNELS, /* 0 to 16: sounds with more pass unchanged; 0 for as many as the mixer has */
    ZIRK_DSP_PITCHSHIFT_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_CHORUS: copies with swinging delays. What is louder than twice full scale is clipped in them. */
enum
{
    ZIRK_DSP_CHORUS_MIX,   /* 0, the original alone, to 100, all copies; in between stereo leans to the left */
    ZIRK_DSP_CHORUS_RATE,  /* 0 to 20 Hz */
    ZIRK_DSP_CHORUS_DEPTH, /* 0 to 100 % */
    ZIRK_DSP_CHORUS_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_ITECHO: the echo of IT modules. It has a left and a right side; other channels pass dry. */
enum
{
    ZIRK_DSP_ITECHO_WET_DRY_MIX, /* 0, dry, to 100, wet */
    ZIRK_DSP_ITECHO_FEEDBACK,    /* 0 to 100 % */
    ZIRK_DSP_ITECHO_LEFT_DELAY,  /* 1 to 2000 ms; a new delay on either side empties the echo */
    ZIRK_DSP_ITECHO_RIGHT_DELAY, /* 1 to 2000 ms */
    ZIRK_DSP_ITECHO_PAN_DELAY,   /* 0 or 1, as modules have it; it changes nothing */
    ZIRK_DSP_ITECHO_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_COMPRESSOR: makes loud sound quieter. */
enum
{
    ZIRK_DSP_COMPRESSOR_THRESHOLD,     /* -60 to 0 dB */
    ZIRK_DSP_COMPRESSOR_RATIO,         /* 1 to 50 */
    ZIRK_DSP_COMPRESSOR_ATTACK,        /* 0.1 to 500 ms */
    ZIRK_DSP_COMPRESSOR_RELEASE,       /* 10 to 5000 ms */
    ZIRK_DSP_COMPRESSOR_MAKE_UP_GAIN,  /* -30 to 30 dB */
    ZIRK_DSP_COMPRESSOR_USE_SIDECHAIN, /* ZIRK_DSP_PARAMETER_SIDECHAIN: listen to that instead */
    ZIRK_DSP_COMPRESSOR_LINKED,        /* bool: all channels together */
    ZIRK_DSP_COMPRESSOR_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_SFXREVERB: a room; the first 12 are those of ZIRK_REVERB_PROPERTIES. */
enum
{
    ZIRK_DSP_SFXREVERB_DECAY_TIME,          /* 100 to 20000 ms */
    ZIRK_DSP_SFXREVERB_EARLY_DELAY,         /* 0 to 300 ms */
    ZIRK_DSP_SFXREVERB_LATE_DELAY,          /* 0 to 100 ms */
    ZIRK_DSP_SFXREVERB_HF_REFERENCE,        /* 20 to 20000 Hz */
    ZIRK_DSP_SFXREVERB_HF_DECAY_RATIO,      /* 10 to 100 %; up to 200 it stays the same */
    ZIRK_DSP_SFXREVERB_DIFFUSION,           /* 0 to 100 % */
    ZIRK_DSP_SFXREVERB_DENSITY,             /* 0 to 100 % */
    ZIRK_DSP_SFXREVERB_LOW_SHELF_FREQUENCY, /* 20 to 1000 Hz */
    ZIRK_DSP_SFXREVERB_LOW_SHELF_GAIN,      /* -48 to 12 dB */
    ZIRK_DSP_SFXREVERB_HIGH_CUT,            /* 20 to 20000 Hz */
    ZIRK_DSP_SFXREVERB_EARLY_LATE_MIX,      /* 0 to 100 % */
    ZIRK_DSP_SFXREVERB_WET_LEVEL,           /* -80 to 20 dB */
    ZIRK_DSP_SFXREVERB_DRY_LEVEL,           /* -80 to 20 dB */
    ZIRK_DSP_SFXREVERB_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_LOWPASS_SIMPLE: a gentle low-pass that costs little. It jumps to a new cutoff, and may click when it
   opens wide. */
enum
{
    ZIRK_DSP_LOWPASS_SIMPLE_CUTOFF_FREQ, /* 10 to 22000 Hz */
    ZIRK_DSP_LOWPASS_SIMPLE_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_DELAY: a delay for each channel. None lasts longer than ZIRK_DSP_DELAY_MAX_DELAY, which is 10 ms at the
   beginning: set that, too. It jumps to a new delay, and clicks; the echo fades there. */
enum
{
    ZIRK_DSP_DELAY_DELAY_CH0,      /* 0 to 10000 ms; the other 15 channels follow */
    ZIRK_DSP_DELAY_MAX_DELAY = 16, /* 1 to 10000 ms: what memory is set aside for */
    ZIRK_DSP_DELAY_NUM_PARAMETERS = 17
};

/* ZIRK_DSP_TYPE_TREMOLO: lets the volume swing. */
enum
{
    ZIRK_DSP_TREMOLO_FREQUENCY, /* 0.01 to 20 Hz */
    ZIRK_DSP_TREMOLO_DEPTH,     /* 0 to 1 */
    ZIRK_DSP_TREMOLO_SHAPE,     /* 0, a triangle, to 1, a sine */
    ZIRK_DSP_TREMOLO_SKEW,      /* -1 to 1: where in its cycle the peak lies */
    ZIRK_DSP_TREMOLO_DUTY,      /* 0 to 1: how much of the cycle is on */
    ZIRK_DSP_TREMOLO_SQUARE,    /* 0 to 1: how flat the shape is */
    ZIRK_DSP_TREMOLO_PHASE,     /* 0 to 1 */
    ZIRK_DSP_TREMOLO_SPREAD,    /* -1 to 1: from speaker to speaker */
    ZIRK_DSP_TREMOLO_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_SEND: copies the signal to a return unit, where it is heard one mixer block later. For a copy in step,
   use DSP::addInput. */
enum
{
    ZIRK_DSP_SEND_RETURN_ID,    /* the ID of that unit, or -1 */
    ZIRK_DSP_SEND_SEND_LEVEL,   /* 0 to 10 */
    ZIRK_DSP_SEND_OVERALL_GAIN, /* ZIRK_DSP_PARAMETER_OVERALLGAIN, read only */
    ZIRK_DSP_SEND_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_RETURN: what send units send here, and nothing else: what a group plays ends at a return in its chain,
   so give it a group of its own. */
enum
{
    ZIRK_DSP_RETURN_ID,              /* for ZIRK_DSP_SEND_RETURN_ID, read only */
    ZIRK_DSP_RETURN_IN_SPEAKER_MODE, /* a ZIRK_SPEAKERMODE */
    ZIRK_DSP_RETURN_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_HIGHPASS_SIMPLE: a gentle high-pass that costs little. It jumps to a new cutoff, and may click. */
enum
{
    ZIRK_DSP_HIGHPASS_SIMPLE_CUTOFF_FREQ, /* 10 to 22000 Hz */
    ZIRK_DSP_HIGHPASS_SIMPLE_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_PAN: places sound. At first that is spread over all speakers: to place it by its direction make the
   extent smaller, and for stereo sound, which all sound is in a group on two speakers, set the stereo mode to 0, too.
   Filters and echoes behind it click when it comes or goes while mono sound plays. */
enum
{
    ZIRK_DSP_PAN_PANNING_MODE,           /* 0 mono, 1 stereo, 2 surround */
    ZIRK_DSP_PAN_STEREO_POSITION,        /* -100 left to 100 right */
    ZIRK_DSP_PAN_SURR_DIRECTION,         /* -180 to 180 degrees */
    ZIRK_DSP_PAN_SURR_EXTENT,            /* 0 to 360 degrees */
    ZIRK_DSP_PAN_SURR_ROTATION,          /* -180 to 180 degrees */
    ZIRK_DSP_PAN_SURR_LFE_LEVEL,         /* -80 to 20 dB */
    ZIRK_DSP_PAN_STEREO_SURROUND_MODE,   /* 0 spreads a stereo sound over the extent; 1, as at first, makes it two
                                            points, which the axis turns: direction, extent and rotation don't count */
    ZIRK_DSP_PAN_SURR_STEREO_SEPARATION, /* -180 to 180 degrees between those */
    ZIRK_DSP_PAN_SURR_STEREO_AXIS,       /* -180 to 180 degrees */
    ZIRK_DSP_PAN_SURR_SPEAKERS_ENABLED,  /* a bit for each ZIRK_SPEAKER */
    ZIRK_DSP_PAN_3D_POSITION,            /* ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI */
    ZIRK_DSP_PAN_3D_ROLLOFF,             /* a ZIRK_DSP_PAN_3D_ROLLOFF_TYPE */
    ZIRK_DSP_PAN_3D_MIN_DISTANCE,
    ZIRK_DSP_PAN_3D_MAX_DISTANCE,
    ZIRK_DSP_PAN_3D_EXTENT_MODE, /* 0 by the minimum distance, 1 by the sound size, 2 a point */
    ZIRK_DSP_PAN_3D_SOUND_SIZE,
    ZIRK_DSP_PAN_3D_MIN_EXTENT,       /* 0 to 360 degrees */
    ZIRK_DSP_PAN_3D_PAN_BLEND,        /* 0, 2D, to 1, 3D */
    ZIRK_DSP_PAN_LFE_UPMIX_ENABLED,   /* 1: the low-frequency speaker gets a part of all */
    ZIRK_DSP_PAN_OVERALL_GAIN,        /* ZIRK_DSP_PARAMETER_OVERALLGAIN, read only */
    ZIRK_DSP_PAN_OUTPUT_SPEAKER_MODE, /* a ZIRK_SPEAKERMODE */
    /* -1 to 1: 0 is around the listener, 1 above. In 7.1.4 a sound half-way up is 3 dB quieter than at both ends. */
    ZIRK_DSP_PAN_HEIGHT_BLEND,
    ZIRK_DSP_PAN_ATTENUATION_RANGE, /* ZIRK_DSP_PARAMETER_ATTENUATION_RANGE */
    ZIRK_DSP_PAN_OVERRIDE_RANGE,    /* bool: use the two distances, not that range */
    ZIRK_DSP_PAN_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_THREE_EQ: three bands with a gain each. */
enum
{
    ZIRK_DSP_THREE_EQ_LOW_GAIN,       /* -80 to 10 dB */
    ZIRK_DSP_THREE_EQ_MID_GAIN,       /* -80 to 10 dB */
    ZIRK_DSP_THREE_EQ_HIGH_GAIN,      /* -80 to 10 dB */
    ZIRK_DSP_THREE_EQ_LOW_CROSSOVER,  /* 10 to 22000 Hz */
    ZIRK_DSP_THREE_EQ_HIGH_CROSSOVER, /* 10 to 22000 Hz */
    ZIRK_DSP_THREE_EQ_SLOPE,          /* 0: 12, 1: 24, 2: 48 dB for each octave */
    ZIRK_DSP_THREE_EQ_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_FFT: measures the spectrum; the signal stays. */
enum
{
    ZIRK_DSP_FFT_SIZE,            /* 128 to 16384, a power of two */
    ZIRK_DSP_FFT_TYPE,            /* 0 rectangle, 1 triangle, 2 Hamming, 3 Hann, 4 Blackman, 5 Blackman-Harris */
    ZIRK_DSP_FFT_BAND_START_FREQ, /* 0 to 22000 Hz */
    ZIRK_DSP_FFT_BAND_STOP_FREQ,  /* 0 to 22000 Hz */
    ZIRK_DSP_FFT_SPECTRUM_DATA,   /* ZIRK_DSP_PARAMETER_FFT, read only */
    ZIRK_DSP_FFT_RMS,             /* of the band, all channels together: 3 dB more in stereo; read only */
    ZIRK_DSP_FFT_CENTROID,        /* of the band, read only */
    ZIRK_DSP_FFT_IMMEDIATE_MODE,  /* bool: the first answer is complete, and slow */
    ZIRK_DSP_FFT_DOWNMIX_MODE,    /* 0 none, 1 to mono */
    ZIRK_DSP_FFT_CHANNEL,         /* -1 for all */
    ZIRK_DSP_FFT_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_LOUDNESS_METER: measures the loudness; the signal stays. The integrated loudness begins after half a
   second, and may be 3 dB off for a single word: loop short sounds for some seconds. */
enum
{
    ZIRK_DSP_LOUDNESS_METER_STATE,    /* 1 measures, 0 pauses; -3 restarts the integration, -2 the true peak, -1 both */
    ZIRK_DSP_LOUDNESS_METER_WEIGHTS,  /* 32 floats, one for each channel */
    ZIRK_DSP_LOUDNESS_METER_LOUDNESS, /* ZIRK_DSP_LOUDNESS_METER_INFO_TYPE, read only */
    ZIRK_DSP_LOUDNESS_METER_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_CONVOLUTIONREVERB: a room as it was recorded. It needs a mixer whose block length is a power of two, as
   the usual 512 is (System::setDSPBufferSize): others get ZIRK_ERR_NOT_SUPPORTED for an impulse response. Until the dry
   level is raised, only the room is heard. The response counts as it is: one that was recorded to full scale makes the
   sound some 20 dB louder, so lower the wet level. */
enum
{
    ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, /* 16-bit values: the channel count, then the samples; null for none */
    ZIRK_DSP_CONVOLUTIONREVERB_WET_LEVEL,        /* -80 to 0 dB */
    ZIRK_DSP_CONVOLUTIONREVERB_DRY_LEVEL,        /* -80 to 0 dB */
    ZIRK_DSP_CONVOLUTIONREVERB_LINKED,           /* bool: what enters the room is mixed to mono; may click */
    ZIRK_DSP_CONVOLUTIONREVERB_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_CHANNELMIX: mixes channels by hand. */
enum
{
    ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT,        /* 0 as it comes, 1 mono, 2 stereo, 3 quad, 4 5.1, 5 7.1, 6 low frequency,
                                                 7 7.1.4 */
    ZIRK_DSP_CHANNELMIX_CHANNEL_GAIN,         /* -80 to 10 dB; the other 31 channels follow */
    ZIRK_DSP_CHANNELMIX_CHANNEL_MAPPING = 33, /* where the channel goes, 0 to 31; the other 31 follow */
    ZIRK_DSP_CHANNELMIX_NUM_PARAMETERS = 65
};

/* ZIRK_DSP_TYPE_TRANSCEIVER: carries sound between units without a connection. */
enum
{
    ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, /* bool: true sends, false receives */
    ZIRK_DSP_TRANSCEIVER_LEVEL,         /* -80 to 10 dB */
    ZIRK_DSP_TRANSCEIVER_CHANNEL,       /* 0 to 31 */
    ZIRK_DSP_TRANSCEIVER_SPEAKER_MODE,  /* -1 automatic, 0 mono, 1 stereo, 2 surround */
    ZIRK_DSP_TRANSCEIVER_OVERALL_GAIN,  /* ZIRK_DSP_PARAMETER_OVERALLGAIN, read only */
    ZIRK_DSP_TRANSCEIVER_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_OBJECTPAN: leaves the placing to outputs that can place objects. */
enum
{
    ZIRK_DSP_OBJECTPAN_3D_POSITION, /* ZIRK_DSP_PARAMETER_3DATTRIBUTES_MULTI */
    ZIRK_DSP_OBJECTPAN_3D_ROLLOFF,  /* a ZIRK_DSP_PAN_3D_ROLLOFF_TYPE */
    ZIRK_DSP_OBJECTPAN_3D_MIN_DISTANCE,
    ZIRK_DSP_OBJECTPAN_3D_MAX_DISTANCE,
    ZIRK_DSP_OBJECTPAN_3D_EXTENT_MODE, /* 0 by the minimum distance, 1 by the sound size, 2 a point */
    ZIRK_DSP_OBJECTPAN_3D_SOUND_SIZE,
    ZIRK_DSP_OBJECTPAN_3D_MIN_EXTENT,   /* 0 to 360 degrees */
    ZIRK_DSP_OBJECTPAN_OVERALL_GAIN,    /* ZIRK_DSP_PARAMETER_OVERALLGAIN, read only */
    ZIRK_DSP_OBJECTPAN_OUTPUT_GAIN,     /* 0 to 20 */
    ZIRK_DSP_OBJECTPAN_ATTENUATION_RNG, /* ZIRK_DSP_PARAMETER_ATTENUATION_RANGE */
    ZIRK_DSP_OBJECTPAN_OVERRIDE_RANGE,  /* bool: use the two distances, not that range */
    ZIRK_DSP_OBJECTPAN_NUM_PARAMETERS
};

/* ZIRK_DSP_TYPE_MULTIBAND_EQ: five filters in a row, A to E, with four parameters each. */
enum
{
    ZIRK_DSP_MULTIBAND_EQ_A_FILTER, /* 0 off; 1, 2, 3 low-pass and 4, 5, 6 high-pass of 12, 24, 48 dB; 7 low and 8 high
                                       shelf, 9 peak, 10 band-pass, 11 notch, 12 all-pass; 13 low-pass and 14 high-pass
                                       of 6 dB, that with its corner an octave above its frequency */
    ZIRK_DSP_MULTIBAND_EQ_A_FREQUENCY, /* 20 to 22000 Hz */
    ZIRK_DSP_MULTIBAND_EQ_A_Q,         /* 0.1 to 10 */
    ZIRK_DSP_MULTIBAND_EQ_A_GAIN,      /* -30 to 30 dB */
    ZIRK_DSP_MULTIBAND_EQ_B_FILTER,
    ZIRK_DSP_MULTIBAND_EQ_C_FILTER = 8,
    ZIRK_DSP_MULTIBAND_EQ_D_FILTER = 12,
    ZIRK_DSP_MULTIBAND_EQ_E_FILTER = 16,
    ZIRK_DSP_MULTIBAND_EQ_NUM_PARAMETERS = 20
};

/* ZIRK_DSP_TYPE_MULTIBAND_DYNAMICS: three bands, A to C, with eight parameters each. What comes out is clipped at twice
   full scale. */
enum
{
    ZIRK_DSP_MULTIBAND_DYNAMICS_LOWER_FREQUENCY, /* 20 to 22000 Hz */
    ZIRK_DSP_MULTIBAND_DYNAMICS_UPPER_FREQUENCY, /* 20 to 22000 Hz */
    ZIRK_DSP_MULTIBAND_DYNAMICS_LINKED,          /* bool: all channels together, by their sum: what is the same on both
                                                    sides counts 6 dB more, what is opposite not at all */
    ZIRK_DSP_MULTIBAND_DYNAMICS_SIDECHAIN,       /* ZIRK_DSP_PARAMETER_SIDECHAIN */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_MODE,          /* 0 off, 1 compress up, 2 compress down, 3 expand up, 4 expand down */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_GAIN,          /* -30 to 30 dB that count against the threshold; they aren't heard */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_THRESHOLD,     /* -80 to 0: twice the level in dB at which it begins. -80 is that of
                                                    silence, so of sound that is compressed down nothing is left */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_RATIO,         /* 1 to 50: 2:1 is 13.5, 4:1 is 20, and 26 limits; more turns loud and
                                                    quiet round */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_ATTACK,        /* 0.1 to 1000 ms: how fast it sets in. That of modes 1 and 4 is for
                                                    sound that gets quieter: a gate closes by it, */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_RELEASE,       /* 10 to 5000 ms: and opens by this */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_GAIN_MAKE_UP,  /* -30 to 30 dB: the band's volume */
    ZIRK_DSP_MULTIBAND_DYNAMICS_A_RESPONSE,      /* ZIRK_DSP_PARAMETER_DYNAMIC_RESPONSE, read only */
    ZIRK_DSP_MULTIBAND_DYNAMICS_B_MODE,
    ZIRK_DSP_MULTIBAND_DYNAMICS_C_MODE = 20,
    ZIRK_DSP_MULTIBAND_DYNAMICS_NUM_PARAMETERS = 28
};

#endif
