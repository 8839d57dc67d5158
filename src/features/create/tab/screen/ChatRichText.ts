import { h, type FunctionalComponent, type VNode, type VNodeChild } from 'vue'
import type { RichTextNode } from '../../chat/messages/chat-markdown'

/**
 * Draws a reply node by node: nothing that a server sends becomes part of the page's own markup. What is in the slot follows
 * the last word, in the same line.
 */
export const ChatRichText: FunctionalComponent<{ nodes: readonly RichTextNode[] }, [], { default?(): VNode[] }> = (
  { nodes },
  { slots },
) => drawAll(nodes, slots.default?.())
ChatRichText.props = ['nodes']

const BLOCKS = ['p', 'div', 'blockquote', 'pre', 'ul', 'ol', 'li', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6']
const TAGS = new Set([...BLOCKS, 'span', 'strong', 'em', 'code', 'br', 'img', 'hr'])

function drawAll(nodes: readonly RichTextNode[], end?: VNode[]): VNodeChild[] {
  if (!end) return nodes.map((node) => draw(node))
  const last = nodes.map(hasWords).lastIndexOf(true)
  const lastNode = nodes[last]
  const isLine = lastNode && 'name' in lastNode && BLOCKS.includes(lastNode.name)
  const isFollowed = nodes.slice(last + 1).some(isPicture)
  if (!isLine || isFollowed) return [...nodes.map((node) => draw(node)), ...end]
  return nodes.map((node, index) => draw(node, index === last ? end : undefined))
}

function draw(node: RichTextNode, end?: VNode[]): VNodeChild {
  // As large as the words here are, the full circle would outshout them.
  if (!('name' in node)) return node.text === '● ' ? '•' : node.text
  // A whole empty line would tear a bubble apart.
  if (node.name === 'br') return h('div', { class: 'rich-gap' })
  const tag = TAGS.has(node.name) ? node.name : 'span'
  return h(tag, { ...node.attrs }, node.children && drawAll(node.children, end))
}

const hasWords = (node: RichTextNode): boolean =>
  'name' in node ? Boolean(node.children?.some(hasWords)) : node.text.trim() !== ''

const isPicture = (node: RichTextNode): boolean =>
  'name' in node && (node.name === 'img' || Boolean(node.children?.some(isPicture)))
