import { spawnSync } from 'node:child_process'
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { parse } from 'vue/compiler-sfc'

// Forgotten promises are found by types, and the linter has types for .ts files only. So the scripts of all components
// are copied to a tree of their own, where TypeScript takes `Name.vue.ts` for the component `Name.vue`.
const FOLDER = '.cache/vue-scripts'
const RULES = ['no-floating-promises', 'no-misused-promises', 'await-thenable', 'switch-exhaustiveness-check']

const configuration = {
  extends: '../../tsconfig.json',
  compilerOptions: { rootDirs: ['.', '../..'], paths: { '@/*': ['./src/*', '../../src/*'] } },
  include: ['src', '../../src/**/*.ts'],
}

async function copyScript(file: string): Promise<void> {
  const { script, scriptSetup } = parse(await readFile(file, 'utf8')).descriptor
  const copy = join(FOLDER, `${file}.ts`)
  await mkdir(dirname(copy), { recursive: true })
  // Blank lines before it keep the line numbers of the component.
  const block = scriptSetup ?? script
  const above = '\n'.repeat((block?.loc.start.line ?? 1) - 1)
  await writeFile(copy, `${above}${block?.content ?? ''}\nexport default {} as import('vue').Component\n`)
}

await rm(FOLDER, { recursive: true, force: true })
await mkdir(FOLDER, { recursive: true })
await writeFile(join(FOLDER, 'tsconfig.json'), JSON.stringify(configuration))
const files = await readdir('src', { recursive: true })
await Promise.all(files.filter((file) => file.endsWith('.vue')).map((file) => copyScript(join('src', file))))

const rules = RULES.flatMap((rule) => ['-D', `typescript/${rule}`])
const options = ['--type-aware', '--no-ignore', '--format=unix', '-A', 'all', ...rules, FOLDER]
const { stdout, stderr, status } = spawnSync('node_modules/.bin/oxlint', options, { encoding: 'utf8' })
console.log(stdout.replaceAll(`${FOLDER}/`, '').replaceAll('.vue.ts:', '.vue:') + stderr)
process.exit(status ?? 1)
