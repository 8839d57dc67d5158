import { shellModule } from './shell'

export interface FileFacts {
  byteCount?: number
  /** Browsers have it, phones don't. */
  file?: File
}

/** What can be known of a picked file without reading it. */
export async function fileFacts(path: string): Promise<FileFacts> {
  const files = shellModule('files')
  if (files) return { byteCount: await files.size(path).catch(() => undefined) }
  if (!path.startsWith('blob:')) return {}
  const content = await (await fetch(path)).blob()
  return { file: new File([content], path.replace(/^.*\//, ''), { type: content.type }) }
}
