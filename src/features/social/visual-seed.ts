import { readBuildSetting } from '@/lib/build-settings'

/** Whether a page of the messages shows samples. Only builds for developers and testers do. */
export const isVisualSeedEnabled = ({ visualSeed }: Readonly<Record<string, string | undefined>>): boolean =>
  visualSeed?.trim() === '1' && /^(?:qa|development)$/i.test(readBuildSetting('LUMO_BUILD_MODE'))
