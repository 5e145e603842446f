import '#bridge/publish.ts';
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import McpSettingsPanel from './aicollab/connectors/McpSettingsPanel.vue';
import { router } from './routes.ts';
import App from './shell/App.vue';
import { AI_SETTINGS } from './shell/menu/ai-settings.ts';
import { hasSystemFrame } from './shell/window-frame.ts';

if (hasSystemFrame) document.documentElement.dataset.frame = 'system';

const app = createApp(App);
app.config.errorHandler = (error) => {
  console.error(error);
  const text = error instanceof Error ? (error.stack ?? error.message) : String(error);
  window.ipc?.invoke('log:renderer-error', text).catch(() => {});
};
app.provide(AI_SETTINGS, McpSettingsPanel);
app.use(createPinia()).use(router).mount('#app');
