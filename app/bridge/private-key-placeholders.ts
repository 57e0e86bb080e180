/**
 * Placeholders for private keys in a message with several keys. The main process uses the text around a key to find out which server it
 * belongs to. The person may see them.
 */
export const THIS_KEY = "[this key]";
export const ANOTHER_KEY = "[another key]";
