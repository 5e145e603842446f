export type ButtonVariant = 'primary' | 'secondary' | 'ghost' | 'danger';
