/** Returns the name by which the user knows the account. */
export const accountName = (user: { name?: string; phone: string } | undefined) => user?.name || user?.phone

/** Hides the middle digits of a mobile number in an account's name. */
export function maskPhone(name: string | null | undefined): string {
  if (!name) return '-'
  const alone = /(?<!\d)(\d{3})\d{4}(\d{4})(?!\d)/
  return name.replace(alone.test(name) ? alone : /(\d{3})\d{4}(\d{4})/, '$1****$2')
}
