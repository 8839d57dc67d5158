import { h, type FunctionalComponent, type VNodeChild } from 'vue'
import type { RichTextNode } from '../../chat/messages/chat-markdown'

/** Draws a reply node by node: nothing that a server sends becomes part of the page's own markup. */
export const ChatRichText: FunctionalComponent<{ nodes: readonly RichTextNode[] }> = ({ nodes }) => nodes.map(draw)
ChatRichText.props = ['nodes']

const TAGS = new Set([
  ...['p', 'div', 'span', 'strong', 'em', 'code', 'pre', 'blockquote', 'ul', 'ol', 'li', 'br', 'img', 'hr'],
  ...['h1', 'h2', 'h3', 'h4', 'h5', 'h6'],
])

function draw(node: RichTextNode): VNodeChild {
  // As large as the words here are, the full circle would outshout them.
  if (!('name' in node)) return node.text === '● ' ? '•' : node.text
  // A whole empty line would tear a bubble apart.
  if (node.name === 'br') return h('div', { class: 'rich-gap' })
  const tag = TAGS.has(node.name) ? node.name : 'span'
  return h(tag, { ...node.attrs }, node.children?.map(draw))
}
