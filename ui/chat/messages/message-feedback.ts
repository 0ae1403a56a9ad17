import { useState } from 'react'

export type Feedback = 'like' | 'dislike'

/** Keeps the user's rating of an answer in local storage. Without storage, it lasts as long as the row. */
export function useMessageFeedback(messageId = '') {
  const key = `message-feedback:${messageId}`
  const [feedback, setFeedback] = useState(() => read(key))

  function update(next: Feedback | null) {
    setFeedback(next)
    try {
      if (next) localStorage.setItem(key, next)
      else localStorage.removeItem(key)
    } catch (error) {
      console.warn('The feedback was not stored:', error)
    }
  }
  return [feedback, update] as const
}

function read(key: string): Feedback | null {
  try {
    const stored = localStorage.getItem(key)
    return stored === 'like' || stored === 'dislike' ? stored : null
  } catch {
    return null
  }
}
