/** Returns the message of an error, or the text of any other thrown value. */
export const errorMessage = (error: unknown) => (error instanceof Error ? error.message : String(error))
