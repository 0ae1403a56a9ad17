import { describeFetchFailure } from './fetch-failure'

/** What the user reads when the model's server stays connected but sends nothing more. */
export const MODEL_SILENT = '模型长时间没有继续回答，请重试'

/** Whether Node's fetch gave up because a connected server sent nothing for five minutes. */
export const isSilence = (failure: unknown) =>
  /^UND_ERR_(HEADERS|BODY)_TIMEOUT$/.test(describeFetchFailure(failure).code)
