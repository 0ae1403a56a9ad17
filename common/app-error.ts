/** The one error type of the application: a code for programs, a message for people. */
export class AppError extends Error {
  override readonly name: string = 'AppError'

  constructor(
    readonly code: string,
    message: string,
    readonly details?: Record<string, unknown>,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}
