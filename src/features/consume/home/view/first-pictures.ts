import { ROOT_TABS } from '@/lib/routes/root-tabs'
import { tabIconPath } from '@/components/shell/tab-icon'

const ON_CARDS = ['01', '01-on', '08', '10', '11', '11-on', '12', '13', '14'].map((number) => `home-icon-${number}`)
/** A viewer may stop the video when the network is gone already. */
const ON_STOPPED_VIDEO = 'play-plain'

/** Kept, or the browser would ask for them again. */
let pictures: HTMLImageElement[] | undefined

/** The small pictures of the first card come while the session is restored and the feed is asked for, not before its video. */
export function loadFirstPictures(): void {
  const icons = ROOT_TABS.map(({ icon }) => tabIconPath(icon, { isActive: icon === 'home', isImmersive: true }))
  const onVideo = [...ON_CARDS, ON_STOPPED_VIDEO].map((name) => `/static/home-ui/${name}.svg`)
  pictures ??= [...icons, ...onVideo].map((url) => Object.assign(new Image(), { src: url }))
}
