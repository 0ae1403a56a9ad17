// Runs in the account page: asks before a removal, and shows progress while a key is being tried.

addEventListener('submit', event => {
  const form = event.target as HTMLFormElement
  const button = event.submitter as HTMLButtonElement | null
  if (form.dataset.confirm) {
    event.preventDefault()
    return ask(form.dataset.confirm, button!.textContent, () => form.submit())
  }
  if (!button?.dataset.busy) return
  button.textContent = button.dataset.busy
  button.disabled = true
})

/** `confirm` would show nothing where the application itself displays this page. */
function ask(question: string, action: string, onConfirm: () => void) {
  const dialog = document.createElement('dialog')
  const choices = document.createElement('div')
  choices.className = 'choices'
  const buttons = ['取消', action].map(label => {
    const button = document.createElement('button')
    button.textContent = label
    button.className = 'button'
    button.onclick = () => dialog.close(label)
    return button
  })
  buttons[1].classList.add('destructive')
  choices.append(...buttons)
  dialog.append(question, choices)
  dialog.onclose = () => {
    dialog.remove()
    if (dialog.returnValue === action) onConfirm()
  }
  document.body.append(dialog)
  dialog.showModal()
}

export {}
