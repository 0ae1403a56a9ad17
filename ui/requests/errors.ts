import { AppError } from '../../common/app-error'

export { AppError }

/** A service function of the page failed with a code like those of the main process. */
export class RendererAppError extends AppError {
  override readonly name = 'RendererAppError'
}

/** The service refused a request. */
export class ApiError extends Error {
  /** The service's own code, if it gave one. */
  readonly code: string | undefined

  constructor(
    readonly status: number,
    readonly detail: string,
    readonly data?: unknown,
  ) {
    super(detail)
    this.code = (data as { code?: string } | undefined)?.code
  }
}
