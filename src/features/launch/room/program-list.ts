import { formatPremiereTime } from '@/lib/date-time'
import type { ProgramItem } from '../live/program-decode'

const LABELS: Readonly<Record<string, string>> = {
  opening_ad: '开场广告',
  opening_voice: '开场致辞',
  virtual_host: '虚拟主持人',
  promo: '宣传片',
  episode_clip: '正片',
  interview_audio: '采访音频',
  credits: '片尾字幕',
  curtain_voice: '作者谢幕',
  curtain_call: '作者谢幕',
}

export interface ProgramRow {
  id: string
  time: string
  label: string
  duration: string
}

/** What comes when, by clocks in Shanghai. */
export function programRowsOf(program: readonly ProgramItem[], startsAt: string | null): ProgramRow[] {
  let startMs = Date.parse(startsAt ?? '')
  return program.map(({ programItemId: id, type, durationSeconds }) => {
    const time = Number.isNaN(startMs) ? '--:--' : formatPremiereTime(new Date(startMs).toISOString())?.slice(-5)
    startMs += durationSeconds * 1000
    return { id, time: time ?? '--:--', label: LABELS[type] ?? type, duration: durationText(durationSeconds) }
  })
}

const durationText = (seconds: number): string => (seconds < 60 ? `${seconds} 秒` : `${Math.round(seconds / 60)} 分钟`)
