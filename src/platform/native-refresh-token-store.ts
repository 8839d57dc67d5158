/*
 * Keeps one token behind a common interface, either in memory or in the phone's secure store. The
 * secure variant picks its slot once, when it is created, but looks the shell module up anew for
 * each call. Failed reads and writes are logged by code and then passed on, so callers still have
 * to handle them.
 */
import { writeLog } from './log'
import { shellModule, type SecureSessionModule } from './shell'

/** One text that outlives the app, or only pretends to. Every call may fail; a read or write may also hang. */
export interface TokenBackend {
  readonly kind: 'memory' | 'secure-native' | 'unavailable'
  read(): Promise<string | null | undefined>
  write(text: string): Promise<void>
  delete(): Promise<void>
}

export function createMemoryTokenStore(): TokenBackend {
  let stored: string | undefined
  return {
    kind: 'memory',
    read: async () => stored,
    write: async (text) => void (stored = text),
    delete: async () => void (stored = undefined),
  }
}

/** The phone's own secure store. The payment sandbox's build keeps its token in a slot of its own. */
export function createSecureNativeTokenStore(options: { usesSandboxSlot?: boolean } = {}): TokenBackend {
  const slot = options.usesSandboxSlot ? SANDBOX_SLOT : MAIN_SLOT
  return {
    kind: 'secure-native',
    read: () => reportFailure('read', async () => slot.read(secureSession())),
    write: (text) => reportFailure('write', async () => slot.write(secureSession(), text)),
    // Not logged, unlike the other two. Being `async` turns the throw for a missing module into a
    // rejection.
    delete: async () => slot.delete(secureSession()),
  }
}

interface Slot {
  read(module: SecureSessionModule): Promise<string | null | undefined>
  write(module: SecureSessionModule, text: string): Promise<void>
  delete(module: SecureSessionModule): Promise<void>
}

const MAIN_SLOT: Slot = {
  read: (module) => module.read(),
  write: (module, text) => module.write(text),
  delete: (module) => module.delete(),
}

/**
 * Has to use the sandbox methods throughout: one call to a main method would touch the real
 * session.
 */
const SANDBOX_SLOT: Slot = {
  read: (module) => module.readSandbox(),
  write: (module, text) => module.writeSandbox(text),
  delete: (module) => module.deleteSandbox(),
}

function secureSession(): SecureSessionModule {
  const module = shellModule('lumo-secure-session')
  if (!module) throw new Error('secure_store_unavailable')
  return module
}

/**
 * Rejects with the very same error after logging. A call that hangs logs nothing, since there is
 * no time limit here.
 */
async function reportFailure<T>(operation: 'read' | 'write', action: () => Promise<T>): Promise<T> {
  try {
    return await action()
  } catch (error) {
    // The error itself may quote what it could not store.
    const message = `native_secure_store_failure ${operation} ${failureCode(error)}`
    writeLog({ level: 'error', source: 'platform/native-refresh-token-store', message })
    throw error
  }
}

/**
 * Anything can be thrown, even null, hence the empty object. `{ code: 'locked', errCode: '12' }`
 * gives '12'.
 */
function failureCode(error: unknown): string {
  const { code, errCode } = (error ?? {}) as { code?: unknown; errCode?: unknown }
  return numericText(code) ?? numericText(errCode) ?? 'unknown'
}

/**
 * Text passes only if it is a whole number such as '-25308', so that no wording from the phone
 * gets into the log.
 */
function numericText(value: unknown): string | undefined {
  if (typeof value === 'number') return String(value)
  return typeof value === 'string' && /^-?\d+$/.test(value) ? value : undefined
}
