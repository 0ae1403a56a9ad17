// The words with which model servers say that an answer is incomplete.

export const FILTERED = ['content_filter', 'sensitive', 'refusal']
export const CUT_OFF = ['length', 'max_tokens', 'max_output_tokens']
/** The application itself records this one when the connection broke or the model failed. */
export const BROKEN_OFF = 'error'
/** The agent records this one when the user stopped the answer. */
export const STOPPED = 'stopped'
