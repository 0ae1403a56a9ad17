/** Checks whether the input is a web site's address, and returns it with a scheme. */
export function validateAndGetUrl(input: string): { isValid: boolean; formattedUrl?: string } {
  const typed = input.trim()
  const formattedUrl = /^https?:\/\//i.test(typed) ? typed : `https://${typed}`
  if (!typed || !URL.canParse(formattedUrl)) return { isValid: false }
  // An e-mail address parses as a user name and a host, and two sites with a Chinese comma between them as one host.
  const { hostname, username } = new URL(formattedUrl)
  if (username || hostname.includes(',')) return { isValid: false }
  // A price such as 9.9 parses as an IP address, and a Chinese sentence as a host with a dot at its end.
  const isNumber = /^[\d.]+$/.test(hostname) && !typed.includes(hostname)
  const isSite = (hostname.slice(0, -1).includes('.') && !isNumber) || hostname === 'localhost'
  return isSite ? { isValid: true, formattedUrl } : { isValid: false }
}
