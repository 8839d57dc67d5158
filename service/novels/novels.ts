/**
 * The texts of the sample stories. A file holds one story: each chapter begins with "# " and its title, and blank lines
 * part its paragraphs.
 */
const FILES = import.meta.glob<string>('./*.txt', { query: '?raw', import: 'default', eager: true })

const NAMES = [
  'umbrella',
  'bookshop',
  'seventh-key',
  'river-lamps',
  'forty-years',
  'dreaming-line',
  'moon-fever',
  'salt-lake',
  'sword-school',
  'grandma-letter',
] as const

/** "anthology" is all of them as one chapter, which shows how the reader copes with a very long one. */
export type NovelName = (typeof NAMES)[number] | 'anthology'

export interface NovelChapter {
  title: string
  body: string
}

const readNovel = (name: string): NovelChapter[] =>
  (FILES[`./${name}.txt`] ?? '').split(/^# /m).slice(1).map(readChapter)

function readChapter(text: string): NovelChapter {
  const [title = '', ...lines] = text.split('\n')
  return { title, body: lines.join('\n').trim() }
}

const written = Object.fromEntries(NAMES.map((name) => [name, readNovel(name)]))

const anthology: NovelChapter = {
  title: '十个故事',
  body: Object.values(written)
    .flat()
    .flatMap(({ title, body }) => [title, body])
    .join('\n\n'),
}

export const novels = { ...written, anthology: [anthology] } as Record<NovelName, NovelChapter[]>

export const countCharacters = (name: NovelName): number =>
  novels[name].reduce((sum, { body }) => sum + body.replace(/\s/g, '').length, 0)
