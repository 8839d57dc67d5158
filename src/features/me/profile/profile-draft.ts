/*
 * Turns a saved profile into a draft that editors can change, and the draft back into what is
 * sent. On the way it can be kept and taken up again, in a written form without the row names.
 * Both directions share changesOfDraft, which trims the texts, so checking, comparing and saving
 * see the same values. changesOfProfile then compares the draft with the profile it came from, to
 * send untouched details back as they were received.
 */
import * as v from 'valibot'
import { createKeptChanges } from '@/features/account/kept-changes'
import type { ConsumerProfile } from '@/features/account/consumer-profile'
import { educationSchema, type ProfileEducation } from '@/features/account/profile-decode'
import type { ProfileChanges } from './save-profile'

export interface ProfileEducationEntry extends ProfileEducation {
  /** Names its row while it is edited. */
  clientKey: string
}

/** What somebody changes about their profile before they save it. Editors give a whole new one back. */
export interface ProfileDraft {
  displayName: string
  bio: string
  gender: string
  /** As in "1990-01-01", or empty. */
  birthday: string
  region: string
  regionCodes: readonly string[]
  education: readonly ProfileEducationEntry[]
  tags: readonly string[]
}

export const EMPTY_PROFILE_DRAFT: ProfileDraft = {
  displayName: '',
  bio: '',
  gender: '',
  birthday: '',
  region: '',
  regionCodes: [],
  education: [],
  tags: [],
}

/**
 * Shared by the whole module, so rows from a profile, from kept changes and from the editor never
 * get the same name.
 */
let lastEntry = 0

function nameEducation(education: ProfileEducation): ProfileEducationEntry {
  lastEntry += 1
  return { ...education, clientKey: `profile-education-${lastEntry}` }
}
export const createEducationEntry = (stage: string, schoolName = ''): ProfileEducationEntry =>
  nameEducation({ stage, schoolName })
/**
 * Row names must not be saved or compared: they are new each time a draft is made, so equal
 * schools would look changed.
 */
const withoutName = ({ clientKey: _clientKey, ...education }: ProfileEducationEntry): ProfileEducation => education

export function draftOfProfile(profile: ConsumerProfile): ProfileDraft {
  const { defaultNickname: displayName, bio, gender, birthday, region, regionCodes, tags } = profile
  const education = profile.education.map(nameEducation)
  return { displayName, bio, gender, birthday, region, regionCodes, education, tags }
}

/** As it is kept: the rows are named anew each time. */
const writtenSchema = v.object({
  displayName: v.string(),
  bio: v.string(),
  gender: v.string(),
  birthday: v.string(),
  region: v.string(),
  regionCodes: v.array(v.string()),
  education: v.array(v.looseObject({ ...educationSchema.entries, schoolName: v.string() })),
  tags: v.array(v.string()),
})
type WrittenProfile = v.InferOutput<typeof writtenSchema>
const keptProfile = createKeptChanges<WrittenProfile>('profile', writtenSchema)

/**
 * Copies the readonly lists, since the schema's type asks for arrays that can be changed.
 */
const writtenOf = ({ regionCodes, education, tags, ...texts }: ProfileDraft): WrittenProfile => ({
  ...texts,
  regionCodes: [...regionCodes],
  education: education.map(withoutName),
  tags: [...tags],
})

/**
 * The profile takes the same way through a draft as the changes do, so both sides have one form
 * and differ only where somebody edited.
 */
export const keepProfileChanges = (draft: ProfileDraft, profile: ConsumerProfile): void =>
  keptProfile.keep(writtenOf(draft), writtenOf(draftOfProfile(profile)))

export const forgetProfileChanges = (): void => keptProfile.forget()

/** What its owner was changing when the app was closed, or their session ended. */
export function takeUpProfileChanges(profile: ConsumerProfile) {
  // The profile is written in the same form as when the changes were kept. The values come back
  // without row names, which the next line adds.
  const { values, ...facts } = keptProfile.takeUp(writtenOf(draftOfProfile(profile)))
  const education = values.education.map(nameEducation)
  return { ...facts, draft: { ...values, education } satisfies ProfileDraft }
}

/**
 * Trims but drops nothing: a tag or school name of spaces becomes an empty text, which
 * findDraftFault then reports. An empty birthday becomes null.
 */
export function changesOfDraft(draft: ProfileDraft) {
  const { gender, birthday, region, regionCodes, education, tags } = draft
  return {
    displayName: draft.displayName.trim(),
    bio: draft.bio.trim(),
    details: {
      gender,
      birthday: birthday || null,
      region: region.trim(),
      regionCodes: [...regionCodes],
      education: education.map((entry) => ({ ...withoutName(entry), schoolName: entry.schoolName.trim() })),
      tags: tags.map((tag) => tag.trim()),
    },
  }
}

/** What nobody has changed goes back as it came, and so do schools that only newer versions can read. */
export function changesOfProfile(draft: ProfileDraft, profile: ConsumerProfile): ProfileChanges {
  // Trimmed like the draft's own details, so an added space is no change: "北京市 " and "北京市" both
  // count as untouched.
  const known: Record<string, unknown> = changesOfDraft(draftOfProfile(profile)).details
  const { details, ...texts } = changesOfDraft(draft)
  const { receivedDetails: received = {} } = profile
  // Compares as JSON because some details are lists. A detail that was not received, or came as
  // null or an empty text, is never untouched, so the draft's value is sent.
  const isUntouched = ([name, value]: [string, unknown]): boolean =>
    Boolean(received[name]) && JSON.stringify(value) === JSON.stringify(known[name])
  const untouched = Object.entries(details).filter(isUntouched)
  // Received schools that don't fit educationSchema never reach the editor. When the schools were
  // edited, these are added behind them, or saving would delete them. When nothing was edited, the
  // received list replaces the whole result, so they don't appear twice.
  const schools: unknown[] = Array.isArray(received.education) ? received.education : []
  // Picks the two fields by name, because entries taken up from kept changes may carry further
  // ones: their schema is a loose object.
  const readableSchools = details.education.map(({ stage, schoolName }) => ({ stage, schoolName }))
  return {
    ...texts,
    readableDetails: { ...details, education: readableSchools },
    details: {
      ...details,
      education: [...details.education, ...schools.filter((school) => !v.is(educationSchema, school))],
      ...Object.fromEntries(untouched.map(([name]) => [name, received[name]])),
    },
  }
}
