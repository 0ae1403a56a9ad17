/** Returns the list with the value removed if it was in it, and appended otherwise. */
export const toggled = (list: string[], value: string) =>
  list.includes(value) ? list.filter(other => other !== value) : [...list, value]
