/*
 * Draws the poster of an evening as SVG text: the still in a golden frame, with title, author,
 * date, counts and a few quotes below. Each piece of text goes through one helper that escapes it,
 * centres it and squeezes it when it is too wide. The layout rests on fixed heights for the
 * baselines, so nothing moves up when a part is left out.
 */
import { titleInMarks } from '@/lib/work-title'

/**
 * Plain text, not yet escaped. That happens when a line is drawn, and doing it earlier too would
 * show the escapes on the poster.
 */
interface PosterWords {
  title: string
  author: string
  date: string
  audienceCount: number
  giftCount: number
  danmaku: readonly string[]
}

const WIDTH = 1080
const HEIGHT = 1760

/**
 * One pass over the text, so the & of a new escape isn't escaped again: "A<B" becomes "A&#60;B".
 * Quotation marks stay, which is fine between tags but not inside an attribute.
 */
const escapeText = (text: string): string => text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`)

/**
 * Fifteen strips of 72 fill the width of 1080 exactly.
 */
const folds = Array.from(
  { length: 15 },
  (_, index) => `<rect x="${index * 72}" width="72" height="${HEIGHT}" fill="url(#fold)"/>`,
).join('')

/**
 * The style is put into the tag unescaped, so it has to be fixed markup and never a user's words.
 */
function line(text: string, y: number, size: number, style = ''): string {
  // Long words are pressed together before they leave the poster.
  const narrowSigns = text.match(/[ -~]/g)?.length ?? 0
  // An estimate: a full sign is as wide as the font size, an ASCII sign 0.6 of it, and 920 is the
  // room. At size 76, twelve Chinese signs need 912 and fit, while thirteen need 988 and are
  // squeezed.
  const isLong = (text.length - narrowSigns * 0.4) * size > WIDTH - 160
  // Set for long lines only, since a fixed length would also stretch short ones to the full width.
  const fit = isLong ? `textLength="${WIDTH - 160}" lengthAdjust="spacingAndGlyphs"` : ''
  return `<text x="${WIDTH / 2}" y="${y}" font-size="${size}" ${fit} ${style}>${escapeText(text)}</text>`
}

/** A still of the drama in its golden frame, and what the evening was like. `cover`: the picture as an address with its data. */
export function drawPoster(cover: string, words: PosterWords): string {
  const { title, author, date, audienceCount, giftCount, danmaku } = words
  // A count of zero is dropped with its words: no guests and three gifts leave just "3 束花".
  const counts = [audienceCount && `${audienceCount} 位观众`, giftCount && `${giftCount} 束花`].filter(Boolean)
  const frame = 'x="120" y="190" width="840" height="940" rx="28"'
  // At most three, with baselines at 1500, 1552 and 1604, which keeps them clear of the last line
  // at 1712.
  const quotes = danmaku.slice(0, 3).map((text, index) => line(`“${text}”`, 1500 + index * 52, 34, 'fill="#d9c3b4"'))
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}" viewBox="0 0 ${WIDTH} ${HEIGHT}">
<defs>
<linearGradient id="fold"><stop stop-color="#2b040b"/><stop offset=".45" stop-color="#6f1020"/><stop offset="1" stop-color="#2b040b"/></linearGradient>
<linearGradient id="gold" x2="1" y2="1"><stop stop-color="#fff0c2"/><stop offset=".5" stop-color="#c8933f"/><stop offset="1" stop-color="#ffe3a0"/></linearGradient>
<linearGradient id="floor" x2="0" y2="1"><stop offset=".5" stop-color="#14060c" stop-opacity="0"/><stop offset=".68" stop-color="#14060c" stop-opacity=".94"/><stop offset="1" stop-color="#14060c"/></linearGradient>
<radialGradient id="light" cy=".3"><stop stop-color="#ffdca0" stop-opacity=".5"/><stop offset="1" stop-color="#ffdca0" stop-opacity="0"/></radialGradient>
<clipPath id="frame"><rect ${frame}/></clipPath>
</defs>
${folds}
<rect width="${WIDTH}" height="${HEIGHT}" fill="url(#light)"/>
<rect width="${WIDTH}" height="${HEIGHT}" fill="url(#floor)"/>
<image href="${cover}" x="120" y="190" width="840" height="940" preserveAspectRatio="xMidYMid slice" clip-path="url(#frame)"/>
<rect ${frame} fill="none" stroke="url(#gold)" stroke-width="14"/>
<g text-anchor="middle" fill="#fff" font-family="PingFang SC, Noto Sans CJK SC, Noto Sans SC, sans-serif">
${line('线上首映礼 · 纪念', 120, 44, 'fill="url(#gold)" letter-spacing="10"')}
${line(titleInMarks(title), 1256, 76, 'font-weight="700" font-family="Songti SC, Noto Serif CJK SC, serif"')}
${line(`主创 · ${author}`, 1326, 36, 'fill="#ffe3a0"')}
${line([date, ...counts].join('　'), 1396, 34)}
${quotes.join('\n')}
${line('Tavlo', 1712, 32, 'fill="#8d6a5c" letter-spacing="8"')}
</g>
</svg>`
}
