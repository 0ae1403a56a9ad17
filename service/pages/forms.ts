// Runs in the account page: asks before a removal, and shows progress while a key is being tried.

addEventListener('submit', event => {
  const question = (event.target as HTMLFormElement).dataset.confirm
  if (question && !confirm(question)) return event.preventDefault()
  const button = event.submitter as HTMLButtonElement | null
  if (!button?.dataset.busy) return
  button.textContent = button.dataset.busy
  button.disabled = true
})

export {}
