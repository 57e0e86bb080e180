/** Returns a validation function. It returns the error message, or an empty string for a valid or empty text. */
const rule = (fits: (text: string) => boolean, sentence: string) => (text: string) => (!text || fits(text) ? "" : sentence);

export const usernameProblem = rule(
  (text) => /^[a-z][a-z0-9_]*$/i.test(text),
  "Start with a letter; letters, numbers, and underscores only",
);
export const emailProblem = rule((text) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text.trim()), "Enter a valid email address");
export const isAddress = (email: string) => email.trim() !== "" && !emailProblem(email);
export const passwordProblem = rule((text) => text.length >= 8, "Must be at least 8 characters");
export const repeatProblem = (password: string, repeat: string) =>
  rule((text) => text === password, "Passwords do not match")(repeat);

/** Returns whether a new password and its repetition are valid. */
export const newPasswordReady = (password: string, repeat: string) =>
  password !== "" && repeat !== "" && !passwordProblem(password) && !repeatProblem(password, repeat);

/** Returns the first six digits of a pasted code and ignores all other characters. */
export const codeDigits = (text: string) => text.replace(/\D/g, "").slice(0, 6);
export const isWholeCode = (code: string) => /^\d{6}$/.test(code.trim());
