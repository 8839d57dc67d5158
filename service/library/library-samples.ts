/*
 * Makes the library that a creator starts with, from tables of names, pictures and tags. Ids are
 * digests of texts, so `sampleShelf` gives the same shelf for the same owner at every call. It
 * turns the `SHELVES` table into assets and then alters a few of them, found by name, to show the
 * less usual states. The terms and the tags on the assets meet through the same digest of a label.
 */
import { createHash } from 'node:crypto'
import type { LibraryAsset, LibraryAssetKind, LibraryTagTerm } from '@/features/me/library/library-records'

export interface ShelvedAsset extends LibraryAsset {
  /** Names its file; there may be none. */
  picture: string | null
}

/** The same text always gives the same id, so that links and notes outlive a restart. */
export function sampleUuid(text: string): string {
  // Positions 12 and 16 of the digest are skipped in favour of a fixed `4` and `8`, the version
  // and variant digits of a random UUID. What is left adds up to 8, 4, 4, 4 and 12 digits, so the
  // id has a valid UUID form.
  const hex = createHash('sha256').update(text).digest('hex')
  return [hex.slice(0, 8), hex.slice(8, 12), `4${hex.slice(13, 16)}`, `8${hex.slice(17, 20)}`, hex.slice(20, 32)].join(
    '-',
  )
}

const TAG_LABELS = {
  年代: ['民国', '五十年代', '八十年代', '千禧年', '当代', '近未来'],
  季节: ['初春', '盛夏', '深秋', '落雪'],
  时刻: ['清晨', '正午', '黄昏', '深夜', '雨中'],
  地点: ['渡口', '老街', '书店', '车站', '剧院', '海边', '山村', '天台'],
  情绪: ['温暖', '思念', '紧张', '释然', '心动', '孤单'],
  材质: ['木头', '黄铜', '棉布', '丝绸', '纸张', '玻璃', '陶瓷'],
  性格: ['沉默', '爽朗', '倔强', '温柔', '迟钝', '幽默'],
  用途: ['信物', '线索', '背景', '转折', '结局'],
}
/**
 * The id comes from the label alone. A label used in two dimensions would give two terms with one
 * id.
 */
export const libraryTerms: readonly LibraryTagTerm[] = Object.entries(TAG_LABELS).flatMap(([dimension, labels]) =>
  labels.map((label) => ({ id: sampleUuid(`tag ${label}`), dimension, label })),
)
/**
 * Nothing is looked up here: a label that isn't in `TAG_LABELS` still gives an id, but one that no
 * term has.
 */
const termsNamed = (...labels: string[]) => labels.map((label) => sampleUuid(`tag ${label}`))

const OWNERS = ['外婆的', '借来的', '褪色的', '阁楼上的', '没送出的', '雨夜里的']
const THINGS = {
  红伞: 'umbrella-1',
  情书: 'letter-1',
  座钟: 'clock-1',
  灯笼: 'lamp-1',
  小提琴: 'music-1',
  记事本: 'book-1',
  长柄伞: 'umbrella-2',
  信封: 'letter-2',
  手表: 'clock-2',
  油灯: 'lamp-2',
  手风琴: 'music-2',
  课本: 'book-2',
  手稿: 'letter-3',
  闹钟: 'clock-3',
  蜡烛: 'lamp-3',
  收音机: 'music-3',
  红皮书: 'book-3',
  红包: 'letter-4',
  竹笛: 'music-4',
}
const PEOPLE = {
  青禾: 'qinghe',
  苏云: 'suyun',
  晚晴: 'wanqing',
  雅兰: 'yalan',
  知微: 'zhiwei',
  阿浪: 'alang',
  怀安: 'huaian',
  建国: 'jianguo',
  明远: 'mingyuan',
  沈舟: 'shenzhou',
}
const PLACES = {
  雨夜的街口: 'rain',
  末班地铁: 'metro',
  雪原上的夜车: 'train',
  河边灯会: 'lanterns',
  盐湖清晨: 'lake',
  老屋灶间: 'kitchen',
  落雪的院子: 'snow',
  松林小路: 'forest',
  渡口的灯塔: 'lighthouse',
  散场后的舞台: 'stage',
}

type Look = [name: string, picture: string | null, tags?: string[]]
/**
 * The 6 owners and 19 things make 114 props, which fill two pages of 40 and part of a third. Names
 * must differ within a kind, since they go into the id.
 */
const SHELVES: Record<LibraryAssetKind, Look[]> = {
  base_character: Object.entries(PEOPLE).map(([name, file]) => [name, `${file}-young`, termsNamed('当代')]),
  age_character: Object.entries(PEOPLE).map(([name, file]) => [`七十岁的${name}`, `${file}-old`]),
  character_outfit: [
    ['青禾 · 首映礼', 'qinghe-young', termsNamed('丝绸', '深夜')],
    ['沈舟 · 离家那天', 'shenzhou-young'],
    ['阿浪 · 出海', null],
  ],
  // Nobody has sewn anything yet.
  clothing: [],
  prop: OWNERS.flatMap((owner) => Object.entries(THINGS).map(([name, file]): Look => [owner + name, file])),
  scene: Object.entries(PLACES).map(([name, film]) => [name, `${film}-cover-1`, termsNamed('雨中')]),
}

/** What somebody has made over the years: more props than a page holds, and one of each state. */
export function sampleShelf(ownerId: string): ShelvedAsset[] {
  const assets = Object.entries(SHELVES).flatMap(([kind, looks]) =>
    looks.map(([name, picture, tags = []]): ShelvedAsset => {
      // The owner is part of the text, so two creators have the same names on their shelves but
      // different ids.
      const id = sampleUuid(`${ownerId} ${kind} ${name}`)
      return {
        id,
        kind: kind as LibraryAssetKind,
        display_name: name,
        revision: '1',
        tag_ids: tags,
        picture,
        current_version_id: picture && sampleUuid(`${id} version`),
        status: { archived: false, disabled: false, can_create_new_use: false },
      }
    }),
  )
  // The first asset of that name is taken, whatever its kind. If a name in the tables changes, the
  // `?? {}` below takes the change instead, and that state silently goes missing from the shelf.
  const named = (name: string) => assets.find(({ display_name }) => display_name === name)
  // The last tag belongs to no term. It gives an asset whose own tags a change has to be able to
  // keep.
  Object.assign(named('外婆的情书') ?? {}, { tag_ids: [...termsNamed('信物', '思念'), sampleUuid('tag of old days')] })
  Object.assign(named('外婆的座钟')?.status ?? {}, { disabled: true })
  Object.assign(named('外婆的灯笼')?.status ?? {}, { archived: true })
  // Without a picture and a version, as an asset that was just created. The next one loses its
  // picture but keeps its version id.
  Object.assign(named('外婆的小提琴') ?? {}, { picture: null, current_version_id: null })
  // Its picture was lost.
  Object.assign(named('外婆的记事本') ?? {}, { picture: null })
  return assets
}
