/*
 * Turns what the shell offers into one object of readers that each take an address and give bytes.
 * The readers built on a file module are set only when that module has the call, so a caller picks
 * its way by asking which ones are there; the two HTTP readers are set on every phone. Failures
 * come out as an Error with READ_FAILED or the module's own message.
 */
import { base64ToBytes, binaryTextToBytes } from '@/lib/bytes'
import { sendHttp } from '../http'
import { shellModule, type FileModule, type NativeFileModule } from '../shell'
import { READ_FAILED } from './read-failures'

/** The ways to a file's bytes. Each is there only when the phone offers it. */
export interface ReadLocalFileAdapters {
  fileSystemRead?(path: string): Promise<Uint8Array>
  nativeFiles?: NativeFileModule
  /** Puts a temporary file where it stays. Shells that would move it offer none: a second read would miss the file. */
  saveTempFile?(path: string): Promise<string>
  requestBuffer?(url: string): Promise<Uint8Array>
  fetchBuffer?(url: string): Promise<Uint8Array>
  androidBuffer?(path: string): Promise<Uint8Array>
}

interface FileEnvironment {
  files?: Pick<FileModule, 'read'>
  nativeFiles?: NativeFileModule
}

export const ATTEMPT_TIMEOUT_MS = 12_000

const runningPhone = (): FileEnvironment => ({ files: shellModule('files'), nativeFiles: shellModule('nativeFiles') })

export function resolveReadLocalFileAdapters(environment = runningPhone()): ReadLocalFileAdapters {
  const { files, nativeFiles } = environment
  return {
    fileSystemRead: files?.read && ((path) => takeWholeFile(async () => files.read?.(path))),
    nativeFiles,
    // Unlike fetchBuffer, this one passes a limit of 12 seconds and takes an empty body for a
    // failure, so that a caller who tries one reader after another goes on to the next.
    requestBuffer: async (url) => {
      const bytes = await fetchBytes(url, ATTEMPT_TIMEOUT_MS)
      if (bytes.length === 0) throw new Error(READ_FAILED)
      return bytes
    },
    fetchBuffer: fetchBytes,
    androidBuffer:
      nativeFiles?.readBase64 && ((path) => takeAndroidFile(path, async () => nativeFiles.readBase64?.(path))),
  }
}

async function takeWholeFile(read: () => Promise<Uint8Array | string | undefined>): Promise<Uint8Array> {
  try {
    const content = (await read()) ?? ''
    return typeof content === 'string' ? binaryTextToBytes(content) : content
  } catch (error) {
    // The module's own words win; READ_FAILED fills in when the error carries none.
    throw new Error(messageOf(error) || READ_FAILED, { cause: error })
  }
}

async function fetchBytes(url: string, timeoutMs?: number): Promise<Uint8Array> {
  const { status, bytes } = await sendHttp({ url, timeoutMs, credentials: 'omit' }).response.catch((cause: unknown) => {
    throw new Error(READ_FAILED, { cause })
  })
  if (status < 200 || status > 299) throw new Error(READ_FAILED)
  return bytes
}

async function takeAndroidFile(path: string, read: () => Promise<string | undefined>): Promise<Uint8Array> {
  try {
    const text = await read()
    // Thrown inside the try, so an empty answer is wrapped like a failed call: its text ends in
    // the path and "empty".
    if (!text) throw new Error('empty')
    return base64ToBytes(text)
  } catch (error) {
    throw new Error(`${READ_FAILED} android ${path} ${messageOf(error)}`, { cause: error })
  }
}

function messageOf(error: unknown): string {
  if (error instanceof Error) return error.message
  return typeof error === 'string' ? error : ''
}
