import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createServer } from 'vite'
import { onTestFinished } from 'vitest'
import { findFreePort } from '../../tools/production-preview'

/**
 * Gives the app's own modules by name, so that a test can ask what no page asks yet, and the kit page. Gives its origin.
 * Ends with the test.
 */
export async function startDevelopmentServer(mode: 'phone' | 'web'): Promise<string> {
  const port = await findFreePort()
  process.env.PORT = String(port)
  // A folder of its own, so that it takes nothing from a server that somebody works with.
  const cacheDir = await mkdtemp(join(tmpdir(), 'tavlo-vite-'))
  const server = await createServer({ mode, logLevel: 'warn', cacheDir, server: { hmr: false, watch: null } })
  await server.listen()
  onTestFinished(async () => {
    await server.close()
    await rm(cacheDir, { recursive: true, force: true })
  })
  return `http://localhost:${port}`
}
