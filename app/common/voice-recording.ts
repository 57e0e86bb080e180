/** Maximum size of a recording for transcription: about a minute. */
export const MAX_VOICE_WAV_BYTES = 2 * 1024 * 1024;
