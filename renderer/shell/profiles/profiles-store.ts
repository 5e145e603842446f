import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import type {
  LastExport,
  ProfileList,
  ProfilePreferences,
  ProfileSummary,
} from '#bridge/contract/profiles.ts';
import { cloneJson } from '#shared/clone-json.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { dataOf, pelno } from '../back-end.ts';
import { unusedName } from '../unused-name.ts';

export const SYSTEM_PROFILE_ID = 'system-default';
export const NEW_PROFILE_NAME = '新建脱敏方案';

/** Every action throws the back end's failure with its code; the caller finds the words. */
export const useProfilesStore = defineStore('profiles', () => {
  const items = shallowRef<ProfileSummary[]>([]);
  /** Kept, but not to be had just now. */
  const unreadable = shallowRef<NonNullable<ProfileList['unreadable']>>([]);
  const preferences = shallowRef<ProfilePreferences | null>(null);
  /** The profile in use for new reviews. `current` is another one only while the profile manager shows it. */
  const selectedProfileId = ref<string | null>(null);
  /** As it is stored. */
  const inUse = shallowRef<DesensitizationProfileV1 | null>(null);
  /** The working copy, edited in place. */
  const current = ref<DesensitizationProfileV1 | null>(null);
  const saved = shallowRef<DesensitizationProfileV1 | null>(null);
  const loading = ref(false);
  const saving = ref(false);

  /** Of the open review, from its start or its file. What becomes of that profile elsewhere does not change it. */
  const ofReview = shallowRef<DesensitizationProfileV1 | null>(null);
  /** Of the document on screen, when it was asked for under a profile of its own. */
  const ofDocument = shallowRef<DesensitizationProfileV1 | null>(null);
  /** The user's. */
  const chosen = computed(() => ofReview.value ?? inUse.value);
  /** For preview and export alike. */
  const inForce = computed(() => ofDocument.value ?? chosen.value);

  const summaryOf = (id?: string | null) => items.value.find((item) => item.id === id) ?? null;
  const dirty = computed(() => JSON.stringify(current.value) !== JSON.stringify(saved.value));
  const selectedSummary = computed(() => summaryOf(selectedProfileId.value));
  const defaultSummary = computed(() => summaryOf(preferences.value?.defaultProfileId));
  const idInUse = computed(
    () => selectedProfileId.value ?? preferences.value?.defaultProfileId ?? SYSTEM_PROFILE_ID,
  );
  /** The one that the user has chosen, while the system profile stands in for it. */
  const missing = computed(
    () => unreadable.value.find(({ id }) => id === preferences.value?.defaultProfileId) ?? null,
  );

  function accept(profile: DesensitizationProfileV1 | null): void {
    current.value = cloneJson(profile);
    saved.value = cloneJson(profile);
    if (profile && profile.id === selectedProfileId.value) inUse.value = saved.value;
  }

  async function refresh(): Promise<void> {
    loading.value = true;
    try {
      const list = await dataOf(pelno().profiles.list());
      const hadStandIn = missing.value !== null && selectedProfileId.value === SYSTEM_PROFILE_ID;
      items.value = list.items;
      unreadable.value = list.unreadable ?? [];
      preferences.value = list.preferences;
      if (hadStandIn || !selectedSummary.value)
        selectedProfileId.value = missing.value ? SYSTEM_PROFILE_ID : list.preferences.defaultProfileId;
    } finally {
      loading.value = false;
    }
  }

  async function select(id: string, use = true): Promise<DesensitizationProfileV1> {
    const profile = await dataOf(pelno().profiles.get({ id }));
    if (use) selectedProfileId.value = id;
    accept(profile);
    return profile;
  }

  async function ensureSelected(): Promise<DesensitizationProfileV1> {
    if (items.value.length === 0) await refresh();
    return select(idInUse.value);
  }

  async function showNew(profile: DesensitizationProfileV1, use: boolean): Promise<DesensitizationProfileV1> {
    await refresh();
    await select(profile.id, use);
    if (use) await setDefault(profile.id);
    return profile;
  }

  async function create(name = NEW_PROFILE_NAME, baseProfileId?: string, use = true) {
    const request = {
      name: name === NEW_PROFILE_NAME ? unusedName(name, [...items.value, ...unreadable.value]) : name,
      description: '',
      baseProfileId: baseProfileId ?? selectedProfileId.value ?? undefined,
    };
    return showNew(await dataOf(pelno().profiles.create(request)), use);
  }

  async function duplicate(sourceId?: string, use = true): Promise<DesensitizationProfileV1 | null> {
    const id = sourceId ?? current.value?.id ?? selectedProfileId.value;
    return id ? showNew(await dataOf(pelno().profiles.duplicate({ id })), use) : null;
  }

  async function save(): Promise<DesensitizationProfileV1 | null> {
    if (!current.value) return null;
    saving.value = true;
    try {
      const stored = await dataOf(pelno().profiles.update({ profile: cloneJson(current.value) }));
      accept(stored);
      await refresh();
      return stored;
    } finally {
      saving.value = false;
    }
  }

  function discardDraft(): void {
    accept(saved.value);
  }

  async function remove(id: string): Promise<void> {
    await dataOf(pelno().profiles.delete({ id }));
    if (current.value?.id === id) accept(null);
    await refresh();
    await ensureSelected();
  }

  /** From now on, also after a restart. */
  async function setDefault(id: string): Promise<void> {
    preferences.value = await dataOf(pelno().profiles.setDefault({ id }));
    await refresh();
  }

  async function recordSuccessfulExport(kind: 'docx' | 'pdf' | 'image', state: LastExport): Promise<void> {
    preferences.value = await dataOf(
      pelno().profiles.recordSuccessfulExport({ kind, state: cloneJson(state) }),
    );
  }

  return {
    items,
    unreadable,
    missing,
    preferences,
    selectedProfileId,
    inUse,
    current,
    saved,
    ofReview,
    ofDocument,
    chosen,
    inForce,
    loading,
    saving,
    dirty,
    selectedSummary,
    defaultSummary,
    idInUse,
    refresh,
    select,
    ensureSelected,
    create,
    duplicate,
    save,
    discardDraft,
    remove,
    setDefault,
    recordSuccessfulExport,
  };
});
