import { isObjectRecord } from '@/lib/object-record'
import { shellModule, type NativeFile, type NativeFileModule } from './shell'

export type { NativeFile, NativeFileModule }

/** The phone's own file interface. A browser has none. */
export const nativeFileModule = (): NativeFileModule | undefined => shellModule('nativeFiles')

export function isFileNotFoundError(error: unknown): boolean {
  return isObjectRecord(error) && (error.code === 1 || error.code === 14)
}

/** Null when there is no such file; fails when the phone can't tell. */
export async function getExistingFile(
  files: NativeFileModule,
  folder: string,
  name: string,
): Promise<NativeFile | null> {
  try {
    return await files.open(`${folder}/${name}`)
  } catch (error) {
    if (isFileNotFoundError(error)) return null
    throw error
  }
}
