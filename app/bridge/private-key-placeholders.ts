/**
 * What stands in a message in place of its private keys when there are several and the shell is asked whose one of them is: the
 * words around a key tell that. A person may see both.
 */
export const THIS_KEY = "[this key]";
export const ANOTHER_KEY = "[another key]";
