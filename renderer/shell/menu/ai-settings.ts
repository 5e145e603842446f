import type { Component, InjectionKey } from 'vue';

/** The settings of the AI collaboration, a screen from above the shell. Whoever starts the page provides it. */
export const AI_SETTINGS: InjectionKey<Component> = Symbol('AI settings');
