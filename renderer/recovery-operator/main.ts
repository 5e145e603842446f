import { createApp } from 'vue';
import type { RecoveryOperator } from './operator-host.ts';
import SigningPage from './SigningPage.vue';

const { recoveryOperator } = window as { recoveryOperator?: RecoveryOperator };
createApp(SigningPage, { host: recoveryOperator }).mount('#app');
