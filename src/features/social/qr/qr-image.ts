import { encodeBase64, encodeUtf8 } from '@/lib/encoding'
import { encodePlainPng } from '@/lib/plain-png'
import { fetchCode } from '@/platform/late-code'
import { FRIEND_QR_PREFIX, parseProfileQr } from './qr-payload'

export type QrImage = { ok: true; dataUrl: string } | { ok: false; message: string }

interface QrContent {
  value: string
  intent: string
  revision: string
}

const SIDE = 176
/** How many modules of white a reader needs around the code where the picture lies on something dark. */
const QUIET_ZONE = 4
const DARK = [17, 17, 17] as const
const LIGHT = [255, 255, 255] as const

let last: { key: string; image: QrImage } | undefined

/**
 * The code as a picture. On the page it fills it to the edge; for the album it has its own white around it, since albums
 * show pictures on black. The last one is kept: pages ask for the same code at each show.
 */
export async function renderQrImage(content: QrContent, { forAlbum = false } = {}): Promise<QrImage> {
  if (!isReadable(content)) return { ok: false, message: '二维码内容无效' }
  const key = `${forAlbum} ${content.value}`
  if (last?.key === key) return last.image
  const image = await draw(content.value, forAlbum ? QUIET_ZONE : 0)
  if (image.ok) last = { key, image }
  return image
}

function isReadable({ value, intent, revision }: QrContent): boolean {
  if (!revision) return false
  if (intent === 'friend_qr_scan') return value.startsWith(FRIEND_QR_PREFIX)
  return intent === 'profile_qr_view' && parseProfileQr(value)?.revision === revision
}

async function draw(value: string, border: number): Promise<QrImage> {
  try {
    const { encode } = await fetchCode(() => import('uqr'))
    const { data, size } = encode([...encodeUtf8(value)], { ecc: 'M', boostEcc: false, border })
    const moduleAt = (dot: number): number => Math.floor((dot * size) / SIDE)
    const png = encodePlainPng({
      width: SIDE,
      height: SIDE,
      colourAt: (x, y) => (data[moduleAt(y)]?.[moduleAt(x)] ? DARK : LIGHT),
    })
    return { ok: true, dataUrl: `data:image/png;base64,${encodeBase64(png)}` }
  } catch {
    return { ok: false, message: '二维码渲染失败' }
  }
}
