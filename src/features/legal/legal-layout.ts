import type { LegalBlock, LegalDocument, LegalHeading, LegalParagraph, LegalRun } from './legal-document'
import { LEGAL_OPERATOR_NAME } from './legal-operator'

export interface LegalContentsEntry {
  anchor: string
  text: string
}

/** One thing that is drawn, from top to bottom. */
export type LegalPiece =
  | { type: 'heading'; anchor: string; level: LegalHeading['level']; text: string }
  | { type: 'contents' }
  | Exclude<LegalBlock, LegalHeading>

export interface LegalLayout {
  dateLines: readonly (readonly LegalRun[])[]
  /** "" when the document doesn't name the company. */
  operator: string
  contents: readonly LegalContentsEntry[]
  pieces: readonly LegalPiece[]
}

/** Arranges a document for reading: dates on top, a list of contents that jumps in place of the printed one. */
export function layOutLegalDocument({ blocks, approval }: LegalDocument): LegalLayout {
  const contents = contentsOf(blocks)
  const dateLines = blocks.filter(isLegalDateLine).map(runsOf)
  const pieces = piecesOf(blocks, contents.length > 0)
  return {
    dateLines: dateLines.length > 0 ? dateLines : [[{ text: datesOfApproval(approval) }]],
    operator: namesOperator(blocks) ? LEGAL_OPERATOR_NAME : '',
    contents,
    pieces: contents.length === 0 || blocks.some(isTocHeading) ? pieces : [{ type: 'contents' }, ...pieces],
  }
}

const NUMBERED_CHAPTER = /^[一二三四五六七八九十百]+、/

/** The numbered chapters; without any, the top headings; without any, all headings below the title. */
function contentsOf(blocks: readonly LegalBlock[]): LegalContentsEntry[] {
  const [, ...headings] = blocks.flatMap((block, index) =>
    block.type === 'heading' ? [{ ...block, anchor: anchorOf(blocks, index), index }] : [],
  )
  const listed = headings.filter((heading) => !isTocHeading(heading) && !isTocEntryHeading(blocks, heading.index))
  const chapters = listed.filter(({ text }) => NUMBERED_CHAPTER.test(text.trim()))
  const topHeadings = listed.filter(({ level }) => level === 1)
  const chosen = [chapters, topHeadings, listed].find((candidates) => candidates.length > 0) ?? []
  return chosen.map(({ anchor, text }) => ({ anchor, text }))
}

function piecesOf(blocks: readonly LegalBlock[], hasContents: boolean): LegalPiece[] {
  const titleIndex = blocks.findIndex(({ type }) => type === 'heading')
  const tocIndex = blocks.findIndex(isTocHeading)
  return blocks.flatMap((block, index): LegalPiece[] => {
    if (index === tocIndex) return hasContents ? [{ type: 'contents' }] : []
    if (isLegalDateLine(block)) return []
    if (block.type !== 'heading') return [block]
    // The page's header carries the title.
    const isTitle = index === titleIndex && block.level === 1
    if (isTitle || isTocHeading(block) || isTocEntryHeading(blocks, index)) return []
    return [{ ...block, anchor: anchorOf(blocks, index) }]
  })
}

function anchorOf(blocks: readonly LegalBlock[], index: number): string {
  return `legal-section-${blocks.slice(0, index + 1).filter(({ type }) => type === 'heading').length}`
}

export function isTocHeading(block: LegalBlock): boolean {
  return block.type === 'heading' && block.text.trim() === '目录'
}

/**
 * The printed contents are the headings that follow "目录" without anything between them. The last one of that run is the
 * first chapter's own heading.
 */
export function isTocEntryHeading(blocks: readonly LegalBlock[], index: number): boolean {
  const tocIndex = blocks.findIndex(isTocHeading)
  if (tocIndex < 0 || index <= tocIndex) return false
  const run = blocks.slice(tocIndex + 1, index + 2)
  return run.length === index + 1 - tocIndex && run.every(({ type }) => type === 'heading')
}

export function isLegalDateLine(block: LegalBlock): block is LegalParagraph {
  return block.type === 'paragraph' && /^(更新|生效)日期[：:]/.test(block.text.trim())
}

export function runsOf({ text, segments }: LegalParagraph): readonly LegalRun[] {
  return segments ?? [{ text }]
}

function datesOfApproval({ approvedAt, effectiveAt }: LegalDocument['approval']): string {
  return `更新日期：${formatLegalDate(approvedAt)}\u3000生效日期：${formatLegalDate(effectiveAt)}`
}

/** The date as it is written, in every time zone. */
export function formatLegalDate(text: string): string {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)/.exec(text) ?? []
  return year ? `${year}年${Number(month)}月${Number(day)}日` : text.slice(0, 10)
}

function namesOperator(blocks: readonly LegalBlock[]): boolean {
  return blocks.some((block) => {
    if (block.type === 'table') return [block.columns, ...block.rows].flat().includes(LEGAL_OPERATOR_NAME)
    const texts = block.type === 'list' ? block.items : [block.text]
    return texts.some((text) => text.includes(LEGAL_OPERATOR_NAME))
  })
}
