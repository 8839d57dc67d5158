/*
 * Draws one page of the invitation into a picture file. The art is loaded first, then the text is
 * laid out, and both are painted in one pass. A failure in any step rejects the call, so no path
 * is returned.
 */
import { settleWithin } from '@/lib/settle-within'
import { createTextMeasure, drawToFile, loadDrawablePicture, type Drawing } from '@/platform/canvas'
import { ART_PLACES, layOutLetter, LETTER_HEIGHT, LETTER_WIDTH, type LetterLine } from './letter-layout'
import { INVITATION_ART_PATHS, type LetterContent, type LetterPage } from './letter-texts'

const STEP_TIMEOUT_MS = 5000
const PICTURE_SCALE = 3

/**
 * The limit holds for each step, not the whole: loading and drawing may together take almost 10
 * seconds.
 */
const inTime = <T>(step: Promise<T>): Promise<T> =>
  settleWithin(step, STEP_TIMEOUT_MS, () => new Error('The invitation took too long'))

/** One page as a picture of 861 × 1740. Gives its path; the caller releases it. */
export async function renderInvitationPage(page: LetterPage, content: LetterContent): Promise<string> {
  const art = await inTime(loadDrawablePicture(INVITATION_ART_PATHS[page]))
  const lines = layOutLetter(page, content, createTextMeasure())
  const format = { width: LETTER_WIDTH, height: LETTER_HEIGHT, scale: PICTURE_SCALE }
  const { path } = await inTime(
    drawToFile(format, (drawing) => {
      const { x, y, width, height } = ART_PLACES[page]
      // The art goes first because later drawing covers it.
      drawing.drawImage(art.image, x, y, width, height)
      for (const line of lines) drawLine(drawing, line)
    }),
  )
  return path
}

function drawLine(drawing: Drawing, { pieces, y, size, face, color }: LetterLine): void {
  // A canvas keeps its font and colour between calls, so each line sets its own.
  drawing.font = `${face.weight} ${size}px ${face.family}`
  drawing.fillStyle = color
  drawing.textBaseline = 'middle'
  for (const { text, x } of pieces) drawing.fillText(text, x, y)
}
