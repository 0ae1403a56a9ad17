import { readdirSync, readFileSync } from 'node:fs'

export interface MeasuredProcess {
  id: number
  /** The part of the application that the process belongs to, such as "main", "worker" or "window". */
  role: string
  /** Its share of all the memory that it uses, including the files of its program. */
  megabytes: number
  /** The part of that share which no file backs. Other running instances of the browser do not change it. */
  dataMegabytes: number
}

/** Measures the process and all of its descendants. */
export function measureProcesses(root: number): MeasuredProcess[] {
  const all = readdirSync('/proc')
    .filter(name => /^\d+$/.test(name))
    .flatMap(id => {
      try {
        const read = (file: string) => readFileSync(`/proc/${id}/${file}`, 'utf8')
        const memory = read('smaps_rollup')
        const size = (field: string) => Number(memory.match(`\n${field}:\\s+(\\d+)`)?.[1] ?? 0) / 1000
        return {
          id: Number(id),
          parent: Number(read('status').match(/^PPid:\s+(\d+)/m)![1]),
          // A process is named after its folder in `out/` or the profile of its engine.
          role: read('cmdline').match(/\/(?:out|engines)\/([\w-]+)/)?.[1] ?? 'others',
          megabytes: size('Pss'),
          dataMegabytes: size('Pss_Anon') + size('Pss_Shmem'),
        }
      } catch {
        return [] // The process has exited in the meantime.
      }
    })
  const childrenOf = (id: number) => all.filter(({ parent }) => parent === id)
  const descendantsOf = (id: number): typeof all =>
    childrenOf(id).flatMap(child => [child, ...descendantsOf(child.id)])
  return [
    ...all.filter(({ id }) => id === root),
    ...childrenOf(root).flatMap(child => [
      child,
      ...descendantsOf(child.id).map(descendant => ({ ...descendant, role: child.role })),
    ]),
  ]
}

/** Returns the total of one figure and its parts by role, averaged over the samples. */
export function describeMemory(samples: MeasuredProcess[][], figure: 'megabytes' | 'dataMegabytes') {
  const parts = new Map<string, number>()
  for (const { role, [figure]: megabytes } of samples.flat())
    parts.set(role, (parts.get(role) ?? 0) + megabytes / samples.length)
  const total = [...parts.values()].reduce((sum, part) => sum + part)
  const list = Array.from(parts, ([role, megabytes]) => `${role} ${megabytes.toFixed(0)}`)
  return `${total.toFixed(0)} MB (${list.join(', ')})`
}
