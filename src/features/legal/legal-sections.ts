import type { LegalBlock } from './legal-document'

export interface LegalSection {
  readonly title: string
  readonly body: string
}

/** A short document as titles and texts. What stands before the first section, and tables, are left out. */
export function legalSectionsFromBlocks(blocks: readonly LegalBlock[]): readonly LegalSection[] {
  const sections: { title: string; pieces: string[] }[] = []
  for (const block of blocks) {
    if (block.type === 'heading' && block.level > 1) sections.push({ title: block.text, pieces: [] })
    if (block.type === 'paragraph') sections.at(-1)?.pieces.push(block.text)
    if (block.type === 'list') sections.at(-1)?.pieces.push(block.items.map((item) => `• ${item}`).join('\n'))
  }
  return sections
    .filter(({ title, pieces }) => title && pieces.length > 0)
    .map(({ title, pieces }) => ({ title, body: pieces.join('\n\n') }))
}
