// Runs in the account page: asks before a removal, and shows progress while a key is being tried.

// A refused key is entered anew. Browsers ignore "autofocus" on a page whose address names a part of it.
document.querySelector<HTMLInputElement>('[aria-invalid=true]')?.focus()

addEventListener('submit', event => {
  const question = (event.target as HTMLFormElement).dataset.confirm
  if (question && !confirm(question)) return event.preventDefault()
  const button = event.submitter as HTMLButtonElement | null
  if (!button?.dataset.busy) return
  button.textContent = button.dataset.busy
  button.disabled = true
})

export {}
