/** API key for the model API. Requests with it are charged to the account. */
export type ApiKey = {
  id: string;
  name: string;
  /** First and last characters of the key. */
  maskedKey: string;
  createdAt: number;
  lastUsedAt?: number;
};
