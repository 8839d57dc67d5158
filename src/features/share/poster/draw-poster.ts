/*
 * Paints a share poster onto a canvas at positions that the layout has worked out beforehand.
 * drawSharePoster runs the painters from back to front: the ticket comes first, since the rest is
 * painted over it. Lines arrive already broken, except the scan hint, which is wrapped here for
 * the space beside the code. Font, colours and line width stay set on the drawing between calls,
 * so each helper sets what it needs itself.
 */
import type { Drawing, DrawablePicture } from '@/platform/canvas'
import { shareKindOf, type ShareKindLabel } from '../share-kinds'
import {
  CODE_SIDE,
  CONTENT_WIDTH,
  POSTER_MARGIN,
  POSTER_WIDTH,
  shareKindTitle,
  STUB_HEIGHT,
  type SharePosterContent,
  type SharePosterLayout,
} from './poster-layout'
import { measureShareText, wrapShareText } from './wrap-text'

export interface PosterAssets {
  cover: DrawablePicture
  logo: DrawablePicture
  /** Whether each module is dark, row by row. */
  qrCode: readonly (readonly boolean[])[]
}

const PAPER = '#fff6ec'
const PAPER_SOFT = '#ffd7c8'
const TICKET = '#e84a46'
const CENTER = POSTER_WIDTH / 2
/**
 * The cover ends at 58 + 344 = 402, which leaves 16 px before the title that the layout puts at
 * 418.
 */
const COVER = { top: 58, side: CONTENT_WIDTH }

interface TextStyle {
  size: number
  lineHeight: number
  color: string
  weight?: number
  align?: 'left' | 'center'
}

const SMALL: TextStyle = { size: 14, lineHeight: 18, color: PAPER_SOFT }
const HINT: TextStyle = { size: 16, lineHeight: 24, color: PAPER, weight: 600 }

/**
 * x is the left edge or the middle of the lines, depending on the alignment; y is the top of the
 * first line's box, not of its letters.
 */
function drawLines(drawing: Drawing, lines: readonly string[], x: number, y: number, style: TextStyle): void {
  const { size, lineHeight, color, weight = 400, align = 'left' } = style
  drawing.font = `${weight} ${size}px sans-serif`
  drawing.fillStyle = color
  drawing.textAlign = align
  drawing.textBaseline = 'top'
  // Half of the spare line height goes above the letters: size 16 in a line of 24 starts 4 px
  // down.
  lines.forEach((line, place) => drawing.fillText(line, x, y + place * lineHeight + (lineHeight - size) / 2))
}

/** A picture that is clipped to a round rectangle. */
function drawClipped(drawing: Drawing, box: [number, number, number, number], radius: number, draw: () => void): void {
  // Saved and restored around the clip, which would otherwise cut off everything painted
  // afterwards.
  drawing.save()
  drawing.beginPath()
  drawing.roundRect(...box, radius)
  drawing.clip()
  draw()
  drawing.restore()
}

export function drawSharePoster(
  drawing: Drawing,
  layout: SharePosterLayout,
  content: SharePosterContent,
  assets: PosterAssets,
): void {
  drawTicket(drawing, layout)
  drawHeader(drawing, content.kindLabel, assets.logo)
  drawCover(drawing, content.kindLabel, assets.cover)
  // Repeats the numbers of the layout, which wraps the title at 22 px and counts 26 px for a line.
  // Changed here alone, a title of several lines would run into the caption or leave a gap.
  const title = { size: 22, lineHeight: 26, color: PAPER, weight: 600, align: 'center' } as const
  drawLines(drawing, layout.title, CENTER, layout.titleY, title)
  drawLines(drawing, layout.caption, CENTER, layout.captionY, { ...SMALL, align: 'center' })
  drawStats(drawing, layout)
  drawStub(drawing, layout.stubY, content.kindLabel, assets.qrCode)
}

function drawTicket(drawing: Drawing, { height, stubY }: SharePosterLayout): void {
  // The notches are never painted, so what the canvas held before would show through them.
  drawing.clearRect(0, 0, POSTER_WIDTH, height)
  const notch = 11
  drawing.beginPath()
  drawing.roundRect(0, 0, POSTER_WIDTH, height, 24)
  for (const x of [0, POSTER_WIDTH]) {
    // Starts a new subpath where the arc begins. Without it a straight line would join the arc to
    // the shape before it.
    drawing.moveTo(x + notch, stubY)
    drawing.arc(x, stubY, notch, 0, 2 * Math.PI)
  }
  drawing.fillStyle = TICKET
  // With the even-odd rule the half of each circle inside the ticket is covered twice and so stays
  // a hole. The other half lies beyond the edge of the poster.
  drawing.fill('evenodd')
}

function drawHeader(drawing: Drawing, kindLabel: ShareKindLabel, logo: DrawablePicture): void {
  drawing.beginPath()
  drawing.roundRect(POSTER_MARGIN, 14, CONTENT_WIDTH, 32, 8)
  drawing.fillStyle = 'rgba(255,246,236,.16)'
  drawing.fill()
  drawing.lineWidth = 1
  drawing.strokeStyle = 'rgba(255,246,236,.14)'
  drawing.stroke()

  const text = `Tavlo · ${shareKindTitle(kindLabel)}`
  // The logo's 18 px and a gap of 8.
  const advance = 26
  // Centres logo and text together by the estimated width. "Tavlo · 故事分享" comes to 10.84 × 14 =
  // 151.76 px, so x is (376 - 26 - 151.76) / 2 = 99.12.
  const x = (POSTER_WIDTH - advance - measureShareText(text, 14)) / 2
  const y = 21
  drawClipped(drawing, [x, y, 18, 18], 4, () => drawing.drawImage(logo.image, x, y, 18, 18))
  drawLines(drawing, [text], x + advance, y, { ...SMALL, color: PAPER })
}

function drawCover(drawing: Drawing, kindLabel: ShareKindLabel, { image, width, height }: DrawablePicture): void {
  const { top, side } = COVER
  const isProfile = shareKindOf(kindLabel).isPerson
  drawClipped(drawing, [POSTER_MARGIN, top, side, side], 14, () => {
    // Painted first, since it shows around a person's picture and through transparent parts of any
    // cover.
    drawing.fillStyle = isProfile ? '#ffe6c5' : '#ba3637'
    drawing.fillRect(POSTER_MARGIN, top, side, side)
    if (isProfile) {
      // A person's picture is shown whole, its longer side 300 px: 600 × 400 becomes 300 × 200,
      // with 22 px left at each side and 72 above and below.
      const scale = 300 / Math.max(width, height)
      const [shownWidth, shownHeight] = [width * scale, height * scale]
      const [x, y] = [POSTER_MARGIN + (side - shownWidth) / 2, top + (side - shownHeight) / 2]
      return drawing.drawImage(image, x, y, shownWidth, shownHeight)
    }
    // Tall pictures keep their upper part: that is where faces are.
    const cut = Math.min(width, height)
    // Of a picture of 300 × 500 the square begins at 0.3 × 200 = 60, so 60 px are lost above and
    // 140 below. A wide picture loses the same at both sides.
    drawing.drawImage(image, (width - cut) / 2, 0.3 * (height - cut), cut, cut, POSTER_MARGIN, top, side, side)
  })
}

function drawStats(drawing: Drawing, { statLines, statsY, statsHeight }: SharePosterLayout): void {
  const column = CONTENT_WIDTH / 3
  statLines.forEach(({ label, value }, place) => {
    const left = POSTER_MARGIN + place * column
    if (place > 0) drawLine(drawing, [left, statsY], [left, statsY + statsHeight], 'rgba(255,246,236,.22)')
    const center = left + column / 2
    drawLines(drawing, label, center, statsY, { ...SMALL, align: 'center' })
    const valueStyle = { size: 18, lineHeight: 24, color: PAPER, weight: 500, align: 'center' } as const
    // Starts 6 px below this column's own label: at 24 for a label of one line, at 42 for two. The
    // layout reckons statsHeight with the same 18, 6 and 24.
    drawLines(drawing, value, center, statsY + 18 * label.length + 6, valueStyle)
  })
}

function drawLine(drawing: Drawing, from: [number, number], to: [number, number], color: string): void {
  // Without a new path each stroke would paint the earlier lines again, and these half-transparent
  // colours would grow denser.
  drawing.beginPath()
  drawing.moveTo(...from)
  drawing.lineTo(...to)
  drawing.lineWidth = 1
  drawing.strokeStyle = color
  drawing.stroke()
}

function drawStub(drawing: Drawing, stubY: number, kindLabel: ShareKindLabel, qrCode: PosterAssets['qrCode']): void {
  // Dashes of 4 px with gaps of 4 along the tear line, at the height of the two notches.
  for (let x = POSTER_MARGIN; x < POSTER_WIDTH - POSTER_MARGIN; x += 8) {
    drawLine(drawing, [x, stubY], [x + 4, stubY], 'rgba(255,246,236,.65)')
  }
  drawQrCode(drawing, qrCode, POSTER_MARGIN, stubY + POSTER_MARGIN)

  // The text begins at 16 + 168 + 14 = 198, which leaves 162 px up to the right margin.
  const x = POSTER_MARGIN + CODE_SIDE + 14
  // The last two always fit. Estimated widths would break the app's name in two.
  const blocks = [
    {
      lines: wrapShareText(shareKindOf(kindLabel).scanHint, 16, POSTER_WIDTH - POSTER_MARGIN - x),
      style: HINT,
      gap: 0,
    },
    { lines: ['长按识别二维码，', '打开Tavlo'], style: SMALL, gap: 6 },
    { lines: ['记录Orlenta，', '留住每个Tavlo'], style: SMALL, gap: 10 },
  ]
  // The total is needed first, to centre the blocks in the stub. With a hint of one line it is 24
  // + 42 + 46 = 112, so the text starts (200 - 112) / 2 = 44 px below the tear line.
  const height = blocks.reduce((sum, { lines, style, gap }) => sum + gap + lines.length * style.lineHeight, 0)
  let y = stubY + (STUB_HEIGHT - height) / 2
  for (const { lines, style, gap } of blocks) {
    drawLines(drawing, lines, x, y + gap, style)
    y += gap + lines.length * style.lineHeight
  }
}

/** Dark on white: not every phone reads it on red. The quiet zone of four modules is part of the square. */
function drawQrCode(drawing: Drawing, modules: PosterAssets['qrCode'], left: number, top: number): void {
  // Four quiet modules on each side make the 8. A code of 41 modules gets 168 / 49, about 3.43 px
  // for each.
  const side = CODE_SIDE / (modules.length + 8)
  drawing.beginPath()
  drawing.roundRect(left, top, CODE_SIDE, CODE_SIDE, 8)
  drawing.fillStyle = '#fff'
  drawing.fill()
  drawing.fillStyle = '#191919'
  modules.forEach((row, y) =>
    row.forEach((isDark, x) => {
      // A little larger, so that no hairline shows between neighbours.
      if (isDark) drawing.fillRect(left + (x + 4) * side, top + (y + 4) * side, side + 0.04, side + 0.04)
    }),
  )
}
