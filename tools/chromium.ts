import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { delimiter, join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { brotliDecompress } from 'node:zlib'
import type { LaunchOptions } from 'playwright-core'
import packages from '../package.json' with { type: 'json' }

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

/**
 * `CHROMIUM` names the browser; else it is the one from npm, so that a machine's own makes no difference. That one runs on
 * common Linux machines only: elsewhere an installed browser serves.
 */
export async function findChromium(): Promise<LaunchOptions> {
  const named = process.env.CHROMIUM
  if (named) return { executablePath: named }
  if (process.platform === 'linux' && process.arch === 'x64') return usePackagedChromium()
  const folders = (process.env.PATH ?? '').split(delimiter)
  const installed = NAMES.flatMap((name) => folders.map((folder) => join(folder, name))).find(existsSync)
  if (installed) return { executablePath: installed }
  return { channel: process.platform === 'win32' ? 'msedge' : 'chrome' }
}

async function usePackagedChromium(): Promise<LaunchOptions> {
  const folder = resolve(`.cache/chromium-${packages.devDependencies['@sparticuz/chromium']}`)
  if (!existsSync(folder)) await unpackChromium(folder)
  const executablePath = join(folder, 'chromium')
  const canStart = spawnSync(executablePath, ['--version']).status === 0
  const env = { ...process.env } as Record<string, string>
  // A bare machine lacks libraries that a browser needs; the package brings them.
  if (!canStart) env.LD_LIBRARY_PATH = join(folder, 'al2023/lib')
  env.FONTCONFIG_FILE = await writeFontSettings(folder)
  return { executablePath, env }
}

/** Chromium 91, which is as old as phones may be. It runs where the packaged one does, with the same libraries and letters. */
export async function unpackOldChromium(): Promise<LaunchOptions & { executablePath: string }> {
  const { env } = await usePackagedChromium()
  const executablePath = resolve(`.cache/old-chromium-${packages.devDependencies['chrome-aws-lambda']}`)
  if (!existsSync(executablePath)) {
    const packed = await readFile(resolve('node_modules/chrome-aws-lambda/bin/chromium.br'))
    const unpacking = `${executablePath}-${process.pid}`
    await writeFile(unpacking, await promisify(brotliDecompress)(packed), { mode: 0o755 })
    await rename(unpacking, executablePath)
  }
  return { executablePath, env }
}

/** The same letters on every machine, Chinese ones included: else texts would fit here and be cut there. */
async function writeFontSettings(folder: string): Promise<string> {
  const file = join(folder, 'fonts.conf')
  const fonts = [resolve('node_modules/@expo-google-fonts/noto-sans-sc'), join(folder, 'fonts')]
  const settings = [
    '<?xml version="1.0"?>',
    '<!DOCTYPE fontconfig SYSTEM "fonts.dtd">',
    '<fontconfig>',
    ...fonts.map((path) => `  <dir>${path}</dir>`),
    `  <cachedir>${join(folder, 'fonts-cache')}</cachedir>`,
    '  <alias binding="same"><family>sans-serif</family><prefer><family>Noto Sans SC</family></prefer></alias>',
    '</fontconfig>',
  ]
  await writeFile(file, settings.join('\n'))
  return file
}

/** Unpacks beside the final place, so that neither a broken run nor a second one leaves half a browser there. */
async function unpackChromium(folder: string): Promise<void> {
  await mkdir(resolve(folder, '..'), { recursive: true })
  const unpacking = await mkdtemp(`${folder}-`)
  const script = `import('@sparticuz/chromium').then((module) => module.default.executablePath())`
  // The package unpacks to the temporary folder, and its libraries only where it takes itself to be on a bare machine.
  const env = { ...process.env, TMPDIR: unpacking, AWS_EXECUTION_ENV: 'AWS_Lambda_nodejs20.x' }
  const { status, stderr } = spawnSync(process.execPath, ['-e', script], { env, encoding: 'utf8' })
  if (status !== 0) throw new Error(`Chromium could not be unpacked: ${stderr}`)
  await rename(unpacking, folder).catch(() => rm(unpacking, { recursive: true }))
}
