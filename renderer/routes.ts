import { createRouter, createWebHashHistory } from 'vue-router';
import StartPage from './start/StartPage.vue';

// The address part behind "#" works wherever the page's files are served from.
export const router = createRouter({
  history: createWebHashHistory(),
  routes: [
    { path: '/', name: 'dashboard', component: StartPage },
    { path: '/:rest(.*)', redirect: '/' },
  ],
});
