import { AppError } from '../../common/app-error'

export { AppError }

/** An error thrown by the page's own services, with the same codes as errors of the main process. */
export class RendererAppError extends AppError {
  override readonly name = 'RendererAppError'
}

/** An error response from the service. */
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
