/** The prefix of the tokens that `claude setup-token` prints. */
export const CLAUDE_TOKEN_PREFIX = 'sk-ant-oat';

/** Matches a whole token without surrounding blanks. */
export const CLAUDE_TOKEN = new RegExp(`^${CLAUDE_TOKEN_PREFIX}[\\w-]{20,}$`);
