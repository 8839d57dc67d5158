/*
 * Tests the chat's Markdown reader by writing each parsed tree as one line of text and comparing
 * that line.
 */
import { expect, it } from 'vitest'
import { markdownImageNode, parseChatMarkdown, type RichTextNode } from './chat-markdown'

/** `p(a strong(b))`: short enough to read a tree in one line. */
function outline(nodes: readonly RichTextNode[] | null): string | null {
  const written = nodes?.map((node) => {
    // The quotes show where one text node ends and the next begins.
    if ('text' in node) return `'${node.text}'`
    // The class, less its prefix, is preferred to the node name because it tells more: 'li-title'
    // rather than a bare element.
    const name = node.attrs?.class?.replace('markdown-', '') ?? node.name
    return node.children ? `${name}(${outline(node.children)})` : name
  })
  return written?.join(' ') ?? null
}

// null stands for text without markup. Some cases mark a border: '时间：' splits into title and body
// while '10:30' stays whole, and '~~~ x' doesn't close a fence but the longer '~~~~' does.
it.each([
  ['今天没有标记。', null],
  ['  \n', null],
  ['a*b', `p('a*b')`],
  ['他说**不走**，*真的*', `p('他说' strong('不走') '，' em('真的'))`],
  ['看[这里](https://a.b/c)', `p('看' '这里')`],
  ['看[这里](mailto:a)', null],
  ['![灯](https://a.b/c.png)', `img-wrapper(img)`],
  ['有图![灯](https://a.b/c.png)。', `p('有图' img '。')`],
  ['## 小结 ##\n\n> 引用', `h2('小结') br blockquote('引用')`],
  ['2) 其次', `li(li-bullet('2) ') '其次')`],
  ['- 外婆', `li(li-bullet('● ') '外婆')`],
  ['- 时间： 1998 年', `li(li-bullet('● ') li-content(li-title('时间' '：') li-body('1998 年')))`],
  ['- **时间：** 1998 年', `li(li-bullet('● ') li-content(li-title('时间' '：') li-body(' 1998 年')))`],
  [
    '- **时间**：**1998** 年',
    `li(li-bullet('● ') li-content(li-title(strong('时间') '：') li-body(strong('1998') ' 年')))`,
  ],
  ['- 10:30 出发', `li(li-bullet('● ') '10:30 出发')`],
  ['- [信](https://a.b/c)', `li(li-bullet('● ') '信')`],
  ['~~~\na\n~~~ x\n~~~~\nb', `pre(code('a\n~~~ x')) p('b')`],
  ['``` a`b\nc', `p(code('\`') ' a\`b') p('c')`],
  ['```js\nc', `pre(code('c'))`],
])('reads %j', (text, expected) => expect(outline(parseChatMarkdown(text))).toBe(expected))

it('shows a picture with its own description', () => {
  expect(parseChatMarkdown('![灯](https://a.b/c.png)')?.[0]).toMatchObject({
    children: [markdownImageNode('https://a.b/c.png', '灯')],
  })
})
