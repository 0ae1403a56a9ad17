/** The messages that the server streams to the chat page, one JSON line each. */
export type ChatMessage =
  | { type: 'text'; text: string }
  | { type: 'sources'; sources: CitedPage[] }
  | { type: 'captcha'; image: string }
  | { type: 'notice'; title: string; text: string }

export interface CitedPage {
  url: string
  title: string
  site: string
  date: string
  snippet: string
}
