import { spawn } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { preview } from 'vite'
import { LEGAL_MANIFEST_URL } from '../dev/media-places.ts'

export type BuildName = 'phone' | 'web'

export interface ProductionPreview {
  origin: string
  /** Where the build's files are. */
  folder: string
  close(): Promise<void>
}

/** Makes a production build whose server is the preview that will show it, and shows it. */
export async function previewProduction(name: BuildName): Promise<ProductionPreview> {
  const port = await findFreePort()
  const origin = `http://localhost:${port}`
  const folder = await mkdtemp(join(tmpdir(), `tavlo-${name}-`))
  await buildProduction(name, folder, {
    LUMO_API_BASE_URL: origin,
    LUMO_API_BASE_URL_TEST: origin,
    LUMO_LEGAL_MANIFEST_URL: LEGAL_MANIFEST_URL,
  })
  const server = await preview({ mode: name, logLevel: 'warn', build: { outDir: folder }, preview: { port } })
  const close = async (): Promise<void> => {
    await server.close()
    await rm(folder, { recursive: true, force: true })
  }
  return { origin, folder, close }
}

/** Runs in a process of its own, because the settings are read from the environment. */
export function buildProduction(name: BuildName, folder: string, settings?: Record<string, string>): Promise<void> {
  const options = ['build', '--mode', name, '--outDir', folder, '--emptyOutDir', '--logLevel', 'warn', '--bypass-lock']
  // A test run calls itself "test", and Vue would take that for development.
  const env = { ...process.env, ...settings, NODE_ENV: 'production' }
  const child = spawn(process.execPath, ['node_modules/vite/bin/vite.js', ...options], { env, stdio: 'pipe' })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += text))
  return new Promise((resolve, reject) => {
    child.on('error', reject)
    child.on('close', (code) => (code === 0 ? resolve() : reject(new Error(`The ${name} build failed:\n${output}`))))
  })
}

export function findFreePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer()
    server.on('error', reject)
    server.listen(0, 'localhost', () => {
      const { port } = server.address() as AddressInfo
      server.close(() => resolve(port))
    })
  })
}
