import { setTimeout as pause } from 'node:timers/promises'
import { MEDIA_ORIGIN } from '../../../dev/media-places'
import { Refusal } from '../../replies'
import { requireAvailable, spendPoints } from '../../wallet/points-account'
import type { CreationCall } from '../creation-call'
import { COVER_POINTS } from '../creation-points'
import type { CreationWorld } from '../creation-world'
import type { Cover } from '../stories/manuscript'
import { hashOf } from '../stories/story-world'
import type { CoverHolder } from './cover-holders'
import { MOTIF_NAMES, MOTIFS } from './motifs'

const DRAWING_TAKES_MS = 4000

/** A candidate that is drawn, or has been. */
export interface Drawing {
  state: 'processing' | 'succeeded' | 'failed'
  finished: Promise<Cover>
}

interface CoverWorld {
  /** By who asked, for which work, and their key. */
  drawings: Map<string, Drawing>
  /** Pictures that came from a phone, by their ids. */
  uploads: Map<string, { bytes: Uint8Array<ArrayBuffer>; type: string }>
  /** The next drawing comes to nothing. */
  nextDrawingFails: boolean
}

export function coversOf(creation: CreationWorld): CoverWorld {
  const holder: CreationWorld & { covers?: CoverWorld } = creation
  return (holder.covers ??= { drawings: new Map(), uploads: new Map(), nextDrawingFails: false })
}

/** One key, one cover, one charge. It is drawn to the end, also after the connection was lost. */
export function startDrawing({ creation, account }: CreationCall, name: string, holder: CoverHolder): Drawing {
  const { drawings } = coversOf(creation)
  const known = drawings.get(name)
  if (known) return known
  requireAvailable(creation.points, account.userId, COVER_POINTS)
  const drawing: Drawing = { state: 'processing', finished: draw() }
  drawing.finished.catch(() => undefined)
  drawings.set(name, drawing)
  return drawing

  async function draw(): Promise<Cover> {
    const isDoomed = coversOf(creation).nextDrawingFails
    coversOf(creation).nextDrawingFails = false
    await pause(DRAWING_TAKES_MS * creation.pace)
    drawing.state = isDoomed ? 'failed' : 'succeeded'
    if (isDoomed) throw new Refusal(502, 'ai_cover_generation_failed')
    spendPoints(creation.points, account.userId, COVER_POINTS, 'ai.cover.generate')
    const mediaId = `${motifOf(holder)}-${parseInt(hashOf(name).slice(0, 7), 16)}`
    holder.coverCandidate = { mediaId, url: `${MEDIA_ORIGIN}/covers/${mediaId}.svg`, source: 'ai' }
    return holder.coverCandidate
  }
}

/** What the story is about; else anything. */
function motifOf({ title, intro }: CoverHolder): string {
  const text = title + intro
  const fitting = MOTIF_NAMES.find((name) => MOTIFS[name].words.some((word) => text.includes(word)))
  return fitting ?? MOTIF_NAMES[text.length % MOTIF_NAMES.length] ?? 'window'
}
