/** The path below which the daemon offers the vendor's interface to containers. */
export const LLM_ROUTE = '/llm/anthropic';

/** The largest request that the proxy forwards. */
export const LLM_BODY_MAX_BYTES = 32 * 1024 * 1024;
