import { useEffect, useState } from 'react'

const COPIED_MS = 1500

/** Copies text to the clipboard. `copy` returns whether it succeeded, and `copied` is then true for a moment. */
export function useCopy() {
  const [copied, setCopied] = useState(false)
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(setCopied, COPIED_MS, false)
    return () => clearTimeout(timer)
  }, [copied])

  async function copy(text: string) {
    try {
      await navigator.clipboard.writeText(text)
    } catch (error) {
      console.warn('The text was not copied:', error)
      return false
    }
    setCopied(true)
    return true
  }
  return { copied, copy }
}
