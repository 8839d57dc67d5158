const PREVIEW_LENGTH = 120

/** Blank lines part the paragraphs of a chapter. */
export const splitReaderParagraphs = (body: string): string[] =>
  body
    .split(/\n\s*\n/)
    .map((paragraph) => paragraph.trim())
    .filter(Boolean)

/** People who may not read the story see how it begins. */
export function limitPreviewParagraphs(paragraphs: string[], canReadFull: boolean): string[] {
  const [first] = paragraphs
  if (canReadFull || first === undefined) return paragraphs
  const characters = Array.from(first)
  return [characters.length > PREVIEW_LENGTH ? `${characters.slice(0, PREVIEW_LENGTH).join('')}…` : first]
}
