/*
 * Checks what a reader gets from a list of blocks: the layout with its contents, date lines and
 * drawn pieces, and the plainer cut into titles and texts. The built-in policy and agreement go
 * through checkLegalDocument first, so they must be valid for their cases to run. Small hand-made
 * lists go straight to the layout and show its fallbacks.
 */
import { expect, it } from 'vitest'
import { checkLegalDocument, type LegalBlock, type LegalDocument } from './legal-document'
import { layOutLegalDocument } from './legal-layout'
import type { LegalDocumentKind } from './legal-manifest'
import { LEGAL_OPERATOR_NAME } from './legal-operator'
import { legalSectionsFromBlocks } from './legal-sections'

/**
 * 23:00 UTC on 5 November is already the 6th further east. The 5th is expected below because the
 * date is cut from the text, not converted.
 */
const approval = {
  approvedBy: 'Owner',
  approvedAt: '2026-09-03T06:00:00.000Z',
  effectiveAt: '2026-11-05T23:00:00.000Z',
}
const heading = (level: 1 | 2 | 3, text: string): LegalBlock => ({ type: 'heading', level, text })
const paragraph = (text: string): LegalBlock => ({ type: 'paragraph', text })

function layOut(blocks: LegalBlock[]) {
  return layOutLegalDocument({ schemaVersion: 1, kind: 'privacy_brief', version: '1', blocks, approval })
}

function builtin(kind: LegalDocumentKind): LegalDocument {
  const state = checkLegalDocument(kind)
  if (state.status !== 'available') throw new Error(state.reasonCode)
  return state.document
}

const headingsOf = ({ pieces }: ReturnType<typeof layOut>) =>
  pieces.flatMap((piece) => (piece.type === 'heading' ? [piece.text] : []))

it('puts a list that jumps where the privacy policy has its printed contents', () => {
  const layout = layOutLegalDocument(builtin('privacy_policy'))
  expect(layout.contents).toHaveLength(11)
  expect(layout.dateLines.map(([run]) => run)).toEqual([
    { text: expect.stringMatching(/^更新日期：\d+年/), strong: true },
    { text: expect.stringMatching(/^生效日期：\d+年/), strong: true },
  ])
  expect(layout.operator).toBe(LEGAL_OPERATOR_NAME)
  const headings = headingsOf(layout)
  expect(headings.slice(0, 3)).toEqual(['引言', '适用于 iOS 应用的说明', layout.contents[0]?.text])
  for (const { anchor, text } of layout.contents) {
    // A chapter printed under 目录 would otherwise appear twice. With 目录, A, B, A and a paragraph,
    // the first A and B are dropped, and the last A stays because a paragraph follows it.
    expect(headings.filter((other) => other === text)).toHaveLength(1)
    expect(layout.pieces).toContainEqual({ type: 'heading', level: 1, text, anchor })
  }
  expect(layout.pieces.filter(({ type }) => type === 'contents')).toHaveLength(1)
})

it('begins the user agreement with a list of its nine chapters, and its own date only', () => {
  const layout = layOutLegalDocument(builtin('user_agreement'))
  expect(layout.pieces.slice(0, 2)).toMatchObject([{ type: 'contents' }, { type: 'heading', text: '特别提示' }])
  expect(layout.contents.map(({ text }) => text.slice(0, 2)).join('')).toBe('一、二、三、四、五、六、七、八、九、')
  expect(layout.dateLines).toEqual([[{ text: expect.stringMatching(/^更新日期：\d+年/) }]])
})

it('lists the sections of a document without chapters, and dates it by its approval', () => {
  const layout = layOut([
    heading(1, '简明版'),
    heading(2, '用途'),
    paragraph('一'),
    heading(3, '权利'),
    paragraph('二'),
  ])
  // Anchors count every heading, the title included, so the first section gets 2. With no numbered
  // chapters and no level 1 below the title, all remaining headings are listed.
  expect(layout.contents).toEqual([
    { anchor: 'legal-section-2', text: '用途' },
    { anchor: 'legal-section-3', text: '权利' },
  ])
  expect(layout.dateLines).toEqual([[{ text: '更新日期：2026年9月3日　生效日期：2026年11月5日' }]])
  expect(layout.operator).toBe('')
})

it('draws a first heading that is no title, without listing it', () => {
  // The contents skip the first heading by its position, but the pieces leave it out only at level
  // 1.
  const layout = layOut([heading(2, '说明'), paragraph('一')])
  expect(layout.contents).toEqual([])
  expect(layout.pieces).toMatchObject([{ type: 'heading', text: '说明' }, { type: 'paragraph' }])
})

it('cuts a short document into titles and texts', () => {
  const sections = legalSectionsFromBlocks([
    heading(1, '清单'),
    paragraph('更新日期：2026年9月2日'),
    heading(2, '空'),
    heading(2, '账号'),
    paragraph('手机号码'),
    { type: 'list', items: ['登录', '安全'] },
    { type: 'table', columns: ['甲'], rows: [['乙']] },
    heading(1, '附录'),
    paragraph('其他'),
  ])
  // 附录 has level 1 and neither opens nor closes a section, so 其他 lands under 账号. 空 has no text of
  // its own and is dropped.
  expect(sections).toEqual([{ title: '账号', body: '手机号码\n\n• 登录\n• 安全\n\n其他' }])
})
