/** What a reply with markdown is drawn from. The screens style the class names. */
export type RichTextNode = RichText | RichElement

export interface RichText {
  type: 'text'
  text: string
}

export interface RichElement {
  name: string
  attrs?: { class?: string; style?: string; src?: string; alt?: string }
  children?: RichTextNode[]
}

const ADDRESS = String.raw`\((https?://[^\s)]+)\)`
/**
 * Alternatives are tried in order at each position, so bold has to stand before slanted: the other
 * way round, **a** would match as a slanted "*a". The groups are counted across the joined parts,
 * and inlineNode takes them apart by that order. matchAll needs the g flag.
 */
const INLINE = new RegExp(
  [
    String.raw`!\[([^\]\n]*)\]${ADDRESS}`,
    String.raw`\*\*(.+?)\*\*`,
    String.raw`\*(.+?)\*`,
    '`(.+?)`',
    String.raw`\[([^\]\n]+)\]${ADDRESS}`,
  ].join('|'),
  'g',
)

/**
 * The blank after the marks is required, so "#tag" stays a paragraph. It is kept in the second
 * group, so that lineNode can also drop the closing mark of an empty heading such as "# #".
 */
const HEADING = /^ {0,3}(#{1,6})([ \t].*)$/
const NUMBERED = /^ {0,3}(\d{1,9}[.)])[ \t]+(.*)$/
const FENCE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})/
const LONE_IMAGE = new RegExp(String.raw`^!\[([^\]\n]*)\]${ADDRESS}$`)
/**
 * Only a rough gate: the star in "3*4" passes it too, and such a line then becomes an ordinary
 * paragraph. Without the g flag, test keeps no position between calls.
 */
const MARKDOWN = new RegExp(
  String.raw`[*\x60]|> |^- |^ {0,3}(?:#{1,6}[ \t]|\d{1,9}[.)][ \t]|~{3})|\[[^\]\n]*\]\(https?://`,
  'm',
)
// The colon of an address or of a time ends no title.
const TITLE_END = /：|(^|\D):(?!\/\/)|:(?!\/\/|\d)/

const PRE_STYLE = 'white-space: pre-wrap'
const IMAGE_STYLE =
  'display: block; width: 240px; max-width: 100%; aspect-ratio: 4 / 3; object-fit: contain; border-radius: 12px; margin: 8px 0'

const textNode = (text: string): RichText => ({ type: 'text', text })
const element = (name: string, children: RichTextNode[]): RichElement => ({ name, children })
const classed = (name: string, className: string, children: RichTextNode[]): RichElement => ({
  name,
  attrs: { class: className },
  children,
})

export const markdownImageNode = (src: string, alt = ''): RichElement => ({
  name: 'img',
  attrs: { src, alt, class: 'markdown-img', style: IMAGE_STYLE },
})

/** Reads one line: pictures, bold, slanted and typewriter text. Of a link only the label is shown. */
export function parseInlineMarkdown(line: string): RichTextNode[] {
  const nodes: RichTextNode[] = []
  // Where the last match ended. In "a **b** c" the match starts at 2 and is 5 long, so end becomes
  // 7 and " c" is added after the loop.
  let end = 0
  const addTextBefore = (start: number): void => {
    if (start > end) nodes.push(textNode(line.slice(end, start)))
  }
  for (const match of line.matchAll(INLINE)) {
    addTextBefore(match.index)
    nodes.push(inlineNode(match))
    end = match.index + match[0].length
  }
  addTextBefore(line.length)
  return nodes.length > 0 ? nodes : [textNode(line)]
}

function inlineNode([, alt, image, bold, slanted, code, label = '']: RegExpExecArray): RichTextNode {
  // Groups of the alternatives that did not match are undefined. What stands between a pair of
  // marks becomes plain text and isn't read again, so marks nested in it stay visible.
  if (image !== undefined) return markdownImageNode(image, alt)
  if (bold !== undefined) return element('strong', [textNode(bold)])
  if (slanted !== undefined) return element('em', [textNode(slanted)])
  if (code !== undefined) return element('code', [textNode(code)])
  return textNode(label)
}

/** Null when the text has no markdown in it: then it is shown as it stands. */
export function parseChatMarkdown(text: string): RichTextNode[] | null {
  if (!MARKDOWN.test(text)) return null
  if (!text.trim()) return []
  const nodes: RichTextNode[] = []
  const lines = text.split(/\r?\n/)
  for (let index = 0; index < lines.length; index++) {
    const line = lines[index] ?? ''
    const fence = FENCE.exec(line)?.[1]
    if (!fence) {
      nodes.push(lineNode(line))
      continue
    }
    // With the lines "```", "a", "```", "b" closing is 2 and the block holds "a". The loop's own
    // step then goes from 2 to 3, past the closing line.
    const closing = lines.findIndex((later, at) => at > index && closesFence(later, fence))
    // A reply that is still arriving may not have closed it yet.
    const end = closing < 0 ? lines.length : closing
    nodes.push(fencedNode(lines.slice(index + 1, end)))
    index = end
  }
  return nodes
}

function closesFence(line: string, fence: string): boolean {
  const run = /^ {0,3}(`{3,}|~{3,})[ \t]*$/.exec(line)?.[1]
  // A longer fence can hold a shorter one: four backticks aren't closed by three.
  return run !== undefined && run[0] === fence[0] && run.length >= fence.length
}

const fencedNode = (lines: string[]): RichElement => ({
  name: 'pre',
  attrs: { style: PRE_STYLE },
  children: [element('code', [textNode(lines.join('\n'))])],
})

function lineNode(line: string): RichTextNode {
  const [, marks, heading = ''] = HEADING.exec(line) ?? []
  if (marks) return element(`h${marks.length}`, parseInlineMarkdown(heading.replace(/[ \t]+#+[ \t]*$/, '').trim()))
  const [, number, numbered = ''] = NUMBERED.exec(line) ?? []
  if (number) return listItem(`${number} `, parseInlineMarkdown(numbered))

  const trimmed = line.trim()
  if (!trimmed) return { name: 'br' }
  const [, alt, image] = LONE_IMAGE.exec(trimmed) ?? []
  if (image) return classed('div', 'markdown-img-wrapper', [markdownImageNode(image, alt)])
  if (trimmed.startsWith('> ')) return element('blockquote', parseInlineMarkdown(trimmed.slice(2)))
  if (trimmed.startsWith('- ')) return bulletNode(trimmed.slice(2))
  return element('p', parseInlineMarkdown(line))
}

const listItem = (bullet: string, content: RichTextNode[]): RichElement =>
  classed('div', 'markdown-li', [classed('span', 'markdown-li-bullet', [textNode(bullet)]), ...content])

/** An item such as "时间：1998 年夏天" gets a title of its own. */
function bulletNode(text: string): RichElement {
  // The match can take in the character before the colon, so end is counted from its whole length.
  // In "Name: Li" it is "e:" at 3, which makes end 5, the title "Name" and the body "Li".
  const colon = TITLE_END.exec(text)
  const end = colon ? colon.index + colon[0].length : 0
  // Without a colon end is 0, and the lower bound keeps slice from counting back from the end of
  // the text. The title is then empty and the item stays whole.
  const title = text.slice(0, Math.max(0, end - 1)).trim()
  const body = text.slice(end).trim()
  if (!title || !body) return listItem('● ', parseInlineMarkdown(text))
  // A colon inside the bold title cuts the pair of stars in two.
  const isCut = body.startsWith('**') && title.split('**').length % 2 === 0
  // "**时间：**1998" is cut into "**时间" and "**1998". Splitting the title at its one pair of stars
  // gives 2 parts, an even number, so both halves lose their stars.
  const [titleText, bodyText] = isCut ? [title.replace('**', ''), body.slice(2)] : [title, body]
  return listItem('● ', [
    classed('div', 'markdown-li-content', [
      classed('div', 'markdown-li-title', [...parseInlineMarkdown(titleText), textNode(text.charAt(end - 1))]),
      classed('div', 'markdown-li-body', parseInlineMarkdown(bodyText)),
    ]),
  ])
}
