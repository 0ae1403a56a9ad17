/** Checks whether the input is a web site's address, and returns it with a scheme. */
export function validateAndGetUrl(input: string): { isValid: boolean; formattedUrl?: string } {
  const typed = input.trim()
  const formattedUrl = /^https?:\/\//i.test(typed) ? typed : `https://${typed}`
  if (!typed || !URL.canParse(formattedUrl)) return { isValid: false }
  // An e-mail address parses as a user name and a host, and two sites with a Chinese comma between them as one host.
  const { hostname, username } = new URL(formattedUrl)
  const isSite = !username && !hostname.includes(',') && (hostname.includes('.') || hostname === 'localhost')
  return isSite ? { isValid: true, formattedUrl } : { isValid: false }
}
