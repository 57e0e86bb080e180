/** The largest recording that is sent to be written down: about a minute. */
export const MAX_VOICE_WAV_BYTES = 2 * 1024 * 1024;
