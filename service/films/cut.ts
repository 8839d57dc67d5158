import { boxesIn, type Box } from './boxes'
import { PIECE_SECONDS, readFilm, type FilmName, type Quality } from './films'

/** One half of a film: picture and sound end together only there. A video is a row of shots. */
export type Shot = `${FilmName}-${1 | 2}`

const PIECES_PER_SHOT = 2
const PICTURE_TRACK = 1
/** Ticks per second of the two tracks. */
const PICTURE_TICKS = 90_000
const SOUND_TICKS = 32_000

interface Piece {
  film: FilmName
  number: number
}

export const secondsOf = (shots: readonly Shot[]): number => shots.length * PIECES_PER_SHOT * PIECE_SECONDS

export const piecesOf = (shots: readonly Shot[]): Piece[] =>
  shots.flatMap((shot) => {
    const [film, half] = shot.split('-') as [FilmName, string]
    const first = (Number(half) - 1) * PIECES_PER_SHOT
    return Array.from({ length: PIECES_PER_SHOT }, (_, offset) => ({ film, number: first + offset }))
  })

/** What a player must know before the first piece. All films of one size are coded alike, so the first one tells it. */
export function readHead(shots: readonly Shot[], quality: Quality): Uint8Array<ArrayBuffer> {
  const film = piecesOf(shots)[0]?.film
  return new Uint8Array(film ? readFilm(film, quality).head : [])
}

export function cutPiece(shots: readonly Shot[], quality: Quality, index: number): Uint8Array<ArrayBuffer> | undefined {
  const piece = piecesOf(shots)[index]
  return piece && movePiece(piece, quality, index)
}

/** The whole video as one file, with a table of its pieces, so that a player can begin anywhere. */
export function joinPieces(shots: readonly Shot[], quality: Quality): Blob {
  const pieces = piecesOf(shots).map((piece, index) => movePiece(piece, quality, index))
  return new Blob([readHead(shots, quality), writeIndex(pieces), ...pieces], { type: 'video/mp4' })
}

/** Puts a piece in another place of the video's time, as if it had been filmed there. */
function movePiece({ film, number }: Piece, quality: Quality, index: number): Uint8Array<ArrayBuffer> {
  const moved = new Uint8Array(readFilm(film, quality).pieces[number] ?? [])
  const view = new DataView(moved.buffer)
  const [contents] = boxesIn(view)
  for (const box of contents ? boxesIn(view, contents.start + 8, contents.end) : []) {
    if (box.type === 'mfhd') view.setUint32(box.start + 12, index + 1)
    if (box.type === 'traf') moveTrack(view, box, (index - number) * PIECE_SECONDS)
  }
  return moved
}

function moveTrack(view: DataView, { start, end }: Box, seconds: number): void {
  let ticks = 0
  for (const box of boxesIn(view, start + 8, end)) {
    if (box.type === 'tfhd') ticks = view.getUint32(box.start + 12) === PICTURE_TRACK ? PICTURE_TICKS : SOUND_TICKS
    if (box.type !== 'tfdt') continue
    const time = view.getBigUint64(box.start + 12) + BigInt(seconds * ticks)
    view.setBigUint64(box.start + 12, time)
  }
}

function writeIndex(pieces: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const index = new Uint8Array(32 + 12 * pieces.length)
  const view = new DataView(index.buffer)
  view.setUint32(0, index.length)
  index.set(new TextEncoder().encode('sidx'), 4)
  view.setUint32(12, PICTURE_TRACK)
  view.setUint32(16, PICTURE_TICKS)
  view.setUint16(30, pieces.length)
  pieces.forEach(({ length }, number) => {
    const row = 32 + 12 * number
    view.setUint32(row, length)
    view.setUint32(row + 4, PIECE_SECONDS * PICTURE_TICKS)
    // Begins with a whole picture.
    view.setUint32(row + 8, 0x90000000)
  })
  return index
}
