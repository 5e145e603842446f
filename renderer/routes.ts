import { createRouter, createWebHashHistory } from 'vue-router';
import NoBackEnd from './shell/NoBackEnd.vue';
import DashboardView from './workbench/DashboardView.vue';

// The address part behind "#" works wherever the page's files are served from.
export const router = createRouter({
  history: createWebHashHistory(),
  routes: [
    { path: '/', name: 'dashboard', component: window.pelno ? DashboardView : NoBackEnd },
    { path: '/:rest(.*)', redirect: '/' },
  ],
});
