/** What the server sends to the chat page while it answers, one JSON line each. */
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
