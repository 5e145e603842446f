import { createRouter, createWebHashHistory } from 'vue-router';
import NoBackEnd from './shell/NoBackEnd.vue';
import { ANNOTATION_ROUTE } from './workbench/annotation/annotation.ts';
import DashboardView from './workbench/DashboardView.vue';

// The address part behind "#" works wherever the page's files are served from.
export const router = createRouter({
  history: createWebHashHistory(),
  routes: [
    {
      path: '/',
      name: 'dashboard',
      component: window.pelno ? DashboardView : NoBackEnd,
      // Inside the workbench, so that the review which it was opened from stays as it is.
      children: [
        {
          path: 'annotation',
          name: ANNOTATION_ROUTE,
          component: () => import('./workbench/annotation/ImageReviewWindow.vue'),
        },
      ],
    },
    {
      path: '/spreadsheets',
      redirect({ query }) {
        void import('./workbench/intake/spreadsheets.ts').then(({ enterSpreadsheets }) =>
          enterSpreadsheets(query.import === '1'),
        );
        return { path: '/', query: {} };
      },
    },
    { path: '/:rest(.*)', redirect: '/' },
  ],
});
