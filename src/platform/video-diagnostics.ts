/*
 * Writes video events to the log, only while the build setting is '1': { type: 'stall' } at home
 * becomes LUMO_HOME_VIDEO {"type":"stall"}.
 */
import { readBuildSetting } from '@/lib/build-settings'
import { writeLog } from './log'

const PLACES = {
  home: { prefix: 'LUMO_HOME_VIDEO', androidTag: 'LUMOHomeVideo' },
  episode: { prefix: 'LUMO_EPISODE_VIDEO', androidTag: 'LUMOEpisodeVideo' },
} as const

export interface VideoDiagnostic {
  readonly type: string
  /**
   * Has to survive JSON.stringify: undefined fields drop out, a bigint or a cycle throws.
   */
  readonly [field: string]: unknown
}

export const isVideoDiagnosticsOn = (): boolean => readBuildSetting('LUMO_DIAGNOSTICS') === '1'

/** One line for each event, in builds that are made to be measured. */
export function writeVideoDiagnostic(place: keyof typeof PLACES, source: string, event: VideoDiagnostic): void {
  if (!isVideoDiagnosticsOn()) return
  const { prefix, androidTag } = PLACES[place]
  writeLog({ level: 'info', source, message: `${prefix} ${JSON.stringify(event)}`, androidTag })
}
