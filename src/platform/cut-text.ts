import { showToast } from './messages'

/** What was last put into a field in one piece: a letter, a word, or all that was pasted or dictated. */
let piece = ''

/** Says that there was no room for the end of what has just come. Whoever types letter by letter sees it themselves. */
export function tellCut(lost: string, limit: number): void {
  // An emoji can have many parts. A space or the end of a line isn't missed.
  if (lost.trim() && [...new Intl.Segmenter().segment(piece)].length > 1) {
    showToast({ text: `最多 ${limit} 个字，多出来的没有写进去` })
  }
}

const isField = (target: EventTarget | null): target is HTMLInputElement | HTMLTextAreaElement =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement

function judgePiece({ target, data, isComposing, defaultPrevented }: InputEvent): void {
  // Of a word that is being put together, only the end tells what is to be written.
  if (isComposing || defaultPrevented || !isField(target)) return
  // Fields end their lines with one character, whatever is pasted.
  piece = data?.replaceAll('\r\n', '\n') ?? ''
  const { maxLength, value, selectionStart, selectionEnd } = target
  const room = maxLength - value.length + Number(selectionEnd) - Number(selectionStart)
  if (maxLength >= 0) tellCut(piece.slice(Math.max(0, room)), maxLength)
}

/** By now the browser has cut the word, and names all of it. */
function judgeWord({ target, data }: Pick<InputEvent, 'target' | 'data'>): void {
  if (!isField(target)) return
  piece = data ?? ''
  const { maxLength, value } = target
  // A tap elsewhere ends a word, too: the caret doesn't tell where it stands.
  if (maxLength >= 0 && value.length >= maxLength && !value.includes(piece)) tellCut(piece, maxLength)
}

/** Browsers cut what doesn't fit into a field without a word. */
export function tellOfCutTexts(): void {
  document.addEventListener('beforeinput', judgePiece)
  // A field that cuts by itself does so at the end of the word.
  document.addEventListener('compositionend', judgeWord, true)
}
