/** A website whose ending is no file type. */
const HOST =
  /^(www\.[a-z\d-]+\.|([a-z\d-]+\.)+((com|net|org|edu|gov)(\.[a-z]{2})?|cn|hk|tw|top|shop|store|vip|xyz|cc)(:\d+)?([/?#]|$))/i

/** Completes the address of a link as it was typed. Without "https://", a website would be taken for a file. */
export const completeAddress = (typed: string) => (HOST.test(typed) ? `https://${typed}` : typed)
