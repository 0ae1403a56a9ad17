/** The application's error type. It has a code for programs and a message for people. */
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
