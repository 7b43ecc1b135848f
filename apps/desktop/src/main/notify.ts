import { Notification } from "electron";

/** One that nothing refers to is collected, and its click is lost. */
const notifications = new Set<Notification>();

/** Shows a notification; false where the system has none. */
export function notify(title: string, body: string, onClick?: () => void): boolean {
  if (!Notification.isSupported()) return false;
  const notification = new Notification({ title, body });
  const drop = () => notifications.delete(notification);
  notifications.add(notification);
  notification.on("close", drop).on("failed", drop);
  notification.on("click", () => {
    drop();
    onClick?.();
  });
  notification.show();
  return true;
}
