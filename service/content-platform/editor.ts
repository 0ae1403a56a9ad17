// Runs in the content platform's editor page. The publishing server sends the same requests.

const field = (id: string) => document.getElementById(id) as HTMLInputElement

async function post(path: string, body: BodyInit): Promise<{ url: string }> {
  const response = await fetch(path, { method: 'POST', body })
  const { data, message } = await response.json()
  if (!response.ok) throw new Error(message)
  return data
}

const upload = (id: string) =>
  Promise.all(Array.from(field(id).files ?? [], async file => (await post('/api/pictures', file)).url))

async function whileBusy(work: () => Promise<void>) {
  const button = document.querySelector<HTMLButtonElement>('#editor button')!
  button.disabled = true
  field('error').textContent = ''
  await work().catch(error => (field('error').textContent = error.message))
  button.disabled = false
}

field('pictures').addEventListener('change', () =>
  whileBusy(async () => {
    for (const url of await upload('pictures')) field('content').value += `\n\n![](${url})\n`
    field('pictures').value = ''
  }),
)

field('editor').addEventListener('submit', event => {
  event.preventDefault()
  void whileBusy(async () => {
    const tags = field('tags')
      .value.split(/\s*[,，]\s*/)
      .filter(Boolean)
    const draft = {
      title: field('title').value,
      content: field('content').value,
      tags,
      covers: await upload('covers'),
    }
    location.assign((await post('/api/articles', JSON.stringify(draft))).url)
  })
})

export {}
