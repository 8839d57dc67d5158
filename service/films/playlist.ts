import { PIECE_SECONDS } from './films'

interface Listed {
  /** How many pieces there are by now. */
  pieces: number
  /** An evening's list grows while it is shown. */
  type?: 'VOD' | 'EVENT'
  isOver?: boolean
  fromStart?: boolean
}

/** Lists the pieces of a video for a player, each with the address of its file. */
export function writePlaylist(
  { pieces, type = 'VOD', isOver = true, fromStart = false }: Listed,
  addressOf: (file: string) => string,
): string {
  return [
    '#EXTM3U',
    '#EXT-X-VERSION:7',
    `#EXT-X-TARGETDURATION:${PIECE_SECONDS}`,
    `#EXT-X-PLAYLIST-TYPE:${type}`,
    '#EXT-X-INDEPENDENT-SEGMENTS',
    ...(fromStart ? ['#EXT-X-START:TIME-OFFSET=0'] : []),
    `#EXT-X-MAP:URI="${addressOf('head.mp4')}"`,
    ...Array.from({ length: pieces }, (_, index) => [`#EXTINF:${PIECE_SECONDS},`, addressOf(`${index}.m4s`)]).flat(),
    ...(isOver ? ['#EXT-X-ENDLIST'] : []),
  ].join('\n')
}
