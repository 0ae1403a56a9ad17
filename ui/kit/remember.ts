/** Stores a choice for later starts. While local storage is full of drafts, it lasts only until the page closes. */
export function remember(key: string, value: string) {
  try {
    localStorage.setItem(key, value)
  } catch (error) {
    console.warn(`"${key}" was not stored:`, error)
  }
}
