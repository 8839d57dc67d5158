import type { NativeFileModule } from '../shell'

export const STAGING_NAME = 'lumo-promo-src'

/** A path as the phone's file interface takes it. */
export function localFileUrl(path: string): string {
  if (path.startsWith('file:/') && !path.startsWith('file://')) return `file:///${path.slice('file:/'.length)}`
  return path.startsWith('/') ? `file://${path}` : path
}

/** Every form of a path that a reader may understand, the likeliest first. */
export function localFileCandidates(path: string, nativeFiles: NativeFileModule): string[] {
  const url = localFileUrl(path)
  const forms = [
    path,
    url,
    attempt(() => nativeFiles.toAbsolutePath(url)),
    attempt(() => nativeFiles.toAbsolutePath(path)),
    attempt(() => nativeFiles.toLocalUrl(path)),
  ]
  return [...new Set(forms.map((form) => form.trim()).filter(Boolean))]
}

/** The path by which Android's own file calls know a file. */
export function nativePathOf(path: string, nativeFiles?: NativeFileModule): string {
  const given = path.trim()
  const url = attempt(() => nativeFiles?.toLocalUrl(given)) || given
  return (attempt(() => nativeFiles?.toAbsolutePath(url)) || url).replace(/^file:\/\//, '')
}

export function isAppPrivatePath(path: string): boolean {
  return path.includes(STAGING_NAME) || path.startsWith('_doc') || path.includes('/Android/data/')
}

function attempt(convert: () => string | undefined): string {
  try {
    return convert() ?? ''
  } catch {
    return ''
  }
}
