import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { pathOfFile } from '@/platform/choose-file'
import { openLocalFile } from '@/platform/open-local-file'
import { windowStorage } from '@/platform/storage'
import { userFiles } from '@/platform/user-files'
import type { CastMaterialSelection } from './submission'

type Material = Extract<CastMaterialSelection, { ok: true }>

const NOTE = 'cast.unsentMaterial'
const noteSchema = v.object({
  invitationId: v.string(),
  kind: v.picklist(['photo', 'voice']),
  name: v.string(),
  type: v.string(),
  size: v.number(),
})
const pathIn = (folder: string): string => `${folder}/cast-material`

/**
 * A phone's browser loads a page again that was left for another app. What somebody has picked for their role is then still
 * there, but in no other window, and only until they leave the page: it shows their face.
 */
export async function keepUnsentMaterial(invitationId: string, { kind, filePath }: Material): Promise<void> {
  const files = userFiles()
  if (!files) return
  try {
    const file = await openLocalFile(filePath)
    await files.write(pathIn(files.folder), file)
    windowStorage.set(NOTE, { invitationId, kind, name: file.name, type: file.type, size: file.size })
  } catch {
    // It can be sent all the same.
  }
}

/** What the last window has left behind is deleted. */
export async function readUnsentMaterial(invitationId: string): Promise<Material | null> {
  const files = userFiles()
  if (!files) return null
  try {
    const note = decodeOrNull(noteSchema, windowStorage.get(NOTE))
    if (note?.invitationId !== invitationId) {
      await forgetUnsentMaterial()
      return null
    }
    const { kind, name, type, size } = note
    const bytes = new Uint8Array(await files.read(pathIn(files.folder)))
    // Another window, maybe for another role, has put its own there.
    if (bytes.length !== size) return null
    return { ok: true, kind, filePath: pathOfFile(new File([bytes], name, { type })) }
  } catch {
    return null
  }
}

export async function forgetUnsentMaterial(): Promise<void> {
  const files = userFiles()
  if (!files) return
  try {
    windowStorage.remove(NOTE)
    await files.remove(pathIn(files.folder))
  } catch {
    // The next window tries it again.
  }
}
