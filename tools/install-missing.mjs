// Installs the packages that the lock file names and that are not there yet. Every command of package.json starts here,
// so a fresh clone needs nothing but Node.js.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'

const packagesIn = (file) => {
  try {
    return JSON.parse(readFileSync(new URL(`../${file}`, import.meta.url), 'utf8')).packages ?? {}
  } catch {
    return {}
  }
}

const wanted = packagesIn('package-lock.json')
const installed = packagesIn('node_modules/.package-lock.json')
// The list of what is installed may have come from elsewhere, with a copy of the folder.
const isThere = (path) =>
  installed[path]?.version === wanted[path].version && existsSync(new URL(`../${path}`, import.meta.url))
const isMissing = (path) => path && !wanted[path].optional && !isThere(path)

if (Object.keys(wanted).some(isMissing)) {
  console.log('Installing packages (first start only, under a minute)…')
  const [command, first] = process.env.npm_execpath ? [process.execPath, [process.env.npm_execpath]] : ['npm', []]
  const { status } = spawnSync(command, [...first, 'ci', '--include=dev', '--no-audit', '--no-fund'], {
    stdio: 'inherit',
  })
  process.exit(status ?? 1)
}
