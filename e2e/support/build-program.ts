import { mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { nodeProcess } from '../../scripts/build.mjs'

/** Builds a program from e2e/programs into its own folder and returns the path of its main script. */
export async function buildProgram(name: string) {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-program-'))
  const identity = { productName: 'Trial', displayName: 'Trial', version: '1.0.0', type: 'module' }
  await writeFile(join(folder, 'package.json'), JSON.stringify(identity))
  await build(nodeProcess(`e2e/programs/${name}.ts`, folder, 'main.js'))
  return join(folder, 'main.js')
}
