/**
 * Fields of a chat completion request that the server forwards to the model if it pays for the call. Others may add costs that the number of
 * tokens doesn't show, such as several answers, another model, a faster service tier or web search.
 */
export const FORWARDED_REQUEST_FIELDS: readonly string[] =
  `messages tools tool_choice parallel_tool_calls response_format structured_outputs stream stop seed user max_tokens
  max_completion_tokens temperature top_p top_k top_a min_p frequency_penalty presence_penalty repetition_penalty logit_bias logprobs
  top_logprobs reasoning reasoning_effort include_reasoning verbosity prompt_cache_key`.split(/\s+/);
