/** The one message that the local service sends to the process that started it. */
export type LocalServiceMessage = { url: string } | { error: string }
