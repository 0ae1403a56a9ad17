// The words with which model servers say that an answer is incomplete.

export const FILTERED = ['content_filter', 'sensitive', 'refusal']
/** What they say when they refuse to read a text, such as "Content Exists Risk". */
export const FORBIDDEN_CONTENT =
  /\brisk|inappropriate|(?<!case[- ])sensitive|safety system|content management|unsafe|敏感|不安全|违规|不合规|内容审核/i
export const CUT_OFF = ['length', 'max_tokens', 'max_output_tokens']
/** The application itself records this one when the connection broke or the model failed. */
export const BROKEN_OFF = 'error'
/** The agent records this one when the user stopped the answer. */
export const STOPPED = 'stopped'
export const INCOMPLETE = [...FILTERED, ...CUT_OFF, BROKEN_OFF, STOPPED]
