import { readLocalFileBytes } from './local-file-bytes'

/** A picked, recorded or downloaded file, ready to be sent in a form. */
export async function openLocalFile(path: string): Promise<File> {
  const name = path.replace(/^.*\//, '')
  if (!path.startsWith('blob:')) return new File([new Uint8Array(await readLocalFileBytes(path))], name)
  // A browser keeps picked files outside the page's memory. There they stay: copying a large photo holds the page up.
  const file = await (await fetch(path)).blob()
  return new File([file], name, { type: file.type })
}
