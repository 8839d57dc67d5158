/*
 * Sample states for the form that gathers what is needed to picture a character, a prop or a
 * scene. The states vary three requirements, and react answers the form's intents with changed
 * properties, so that it can be operated.
 */
import { emptyAssetDraft, type PromoAssetDraft } from '@/features/promo/wizard/asset-form/asset-draft'
import PromoAssetForm from '@/features/promo/wizard/asset-form/PromoAssetForm.vue'
import type { ScreenSample } from './screen-sample'

const person = {
  requirement: {
    id: 'lin-wan',
    kind: 'character',
    name: '林晚',
    description: '二十四岁，夜班电台主持人。说话很轻，总在雨天把伞借给别人，自己淋雨回家。',
  },
  draft: emptyAssetDraft('ai'),
  requiredPeriods: ['青年时期', '老年时期'],
  error: '',
}
const prop = {
  requirement: { id: 'umbrella', kind: 'prop', name: '道具·红色旧伞', description: '伞骨断过一根，用铜丝缠着。' },
  draft: emptyAssetDraft('photo'),
  requiredPeriods: [],
  error: '',
}
/**
 * Only the requirement differs: the draft is the very same object as the prop's, so it must not be
 * changed in place.
 */
const scene = {
  ...prop,
  requirement: { id: 'station', kind: 'scene', name: '雨夜站台', description: '末班车已经开走，只剩一盏还亮着的灯。' },
}
const photo = '/static/promo-creation/people/reference-face.webp'
const withPhoto = { ...emptyAssetDraft('photo'), references: { face: photo } }

export const assetForm: ScreenSample = {
  component: PromoAssetForm,
  states: {
    person,
    portrait: { ...person, draft: withPhoto },
    prop,
    era: { ...prop, draft: { ...emptyAssetDraft('ai'), era: '民国' }, useOnSuccess: true },
    scene,
    working: { ...person, draft: { ...withPhoto, authorized: true }, busy: true, generating: true },
    retry: { ...prop, retryGeneration: true, error: '生成未完成，请检查后重试' },
  },
  react: {
    // Hands the draft back to the form; without this its edits would not return as a property.
    update: (draft: PromoAssetDraft) => ({ draft }),
    // No picture is chosen here: the sample face comes back each time, in an otherwise fresh
    // draft.
    pick: () => ({ draft: withPhoto }),
    'switch-mode': () => ({ draft: emptyAssetDraft('ai') }),
  },
}
