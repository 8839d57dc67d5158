import type { DubLanguage } from '../../workbench/dub-languages'

export interface PromoDubLanguage {
  id: DubLanguage
  name: string
  subtitle: string
  badge: string
  /** A sample to listen to, if there is one. */
  audio: string
}

/** In the order of the wheel. */
export const promoDubLanguages: readonly [PromoDubLanguage, ...PromoDubLanguage[]] = [
  { id: 'mandarin', name: '普通话', subtitle: '标准普通话', badge: '普', audio: 'mandarin.m4a' },
  { id: 'shanghai', name: '上海话', subtitle: '吴语 · 上海', badge: '沪', audio: '' },
  { id: 'cantonese', name: '粤语', subtitle: '广府话', badge: '粤', audio: 'cantonese.m4a' },
  { id: 'minnan', name: '闽南语', subtitle: '闽南 · 台湾腔亦可', badge: '闽', audio: '' },
  { id: 'ningbo', name: '宁波话', subtitle: '吴语 · 宁波', badge: '甬', audio: '' },
]
