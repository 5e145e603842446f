// The pages of a PDF are shown without their watermark. The user is told, once for each detection.
import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { WatermarkNotice } from '#renderer/shell/notices/watermark-notice.ts';
import { hasSourceWatermarks } from '../documents/page-reading.ts';
import { useSession } from '../documents/session.ts';
import { useDetectionQueue } from './queue.ts';

export const useWatermarkNotices = defineStore('workbench-watermark-notices', () => {
  const notices = shallowRef<readonly WatermarkNotice[]>([]);
  const without = (ids: readonly string[]) => notices.value.filter(({ key }) => !ids.includes(key));

  useDetectionQueue().onDetected(({ id, file, pages }) => {
    if (!pages.watermarks || !hasSourceWatermarks(pages)) return;
    notices.value = [...without([id]), { key: id, fileName: file.name, watermarks: pages.watermarks }];
  });
  useSession().onRemove((items) => {
    notices.value = without(items.map(({ id }) => id));
  });

  function dismiss(): void {
    notices.value = [];
  }

  return { notices, dismiss };
});
