/** What the page shows, hidden parts left out; nothing while it has no body yet. */
export const readPageText = () => (document.body ? document.body.innerText : '')
