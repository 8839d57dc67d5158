import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createServer } from 'vite'
import { findFreePort, type BuildName } from '../../tools/production-preview.ts'

export interface DevelopmentServer {
  origin: string
  close(): Promise<void>
}

/**
 * Gives the app's own modules by name, so that a test can call them without a page, and the pages in `dev/`. Don't start two at
 * the same time: the settings are read from the environment.
 */
export async function startDevelopmentServer(mode: BuildName): Promise<DevelopmentServer> {
  const port = await findFreePort()
  process.env.PORT = String(port)
  // A folder of its own, so that it takes nothing from a server that somebody works with.
  const cacheDir = await mkdtemp(join(tmpdir(), 'tavlo-vite-'))
  const server = await createServer({ mode, logLevel: 'warn', cacheDir, server: { hmr: false, watch: null } })
  await server.listen()
  const close = async (): Promise<void> => {
    await server.close()
    await rm(cacheDir, { recursive: true, force: true })
  }
  return { origin: `http://localhost:${port}`, close }
}
