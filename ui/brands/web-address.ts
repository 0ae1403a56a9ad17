/** Whether what was typed is the address of a web site, and that address with its scheme. */
export function validateAndGetUrl(input: string): { isValid: boolean; formattedUrl?: string } {
  const typed = input.trim()
  const formattedUrl = /^https?:\/\//i.test(typed) ? typed : `https://${typed}`
  if (!typed || !URL.canParse(formattedUrl)) return { isValid: false }
  // With a scheme in front, a mail address would read as a user at a host.
  const { hostname, username } = new URL(formattedUrl)
  const isSite = !username && (hostname.includes('.') || hostname === 'localhost')
  return isSite ? { isValid: true, formattedUrl } : { isValid: false }
}
