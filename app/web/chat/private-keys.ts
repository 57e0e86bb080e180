const BEGIN_MARKER = /-----BEGIN [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----/;
const PUTTY_HEADER = /^PuTTY-User-Key-File-\d+:/m;
// How every OpenSSH key begins in Base64, for one that was pasted without its marker lines.
const OPENSSH_BODY = /b3BlbnNzaC1rZXktdjE[A-Za-z0-9+/=]{100}/;

/** Whether a text holds a private key: those never travel in a message and are never kept with one. */
export const containsPrivateKey = (text: string) => BEGIN_MARKER.test(text) || PUTTY_HEADER.test(text) || OPENSSH_BODY.test(text);
