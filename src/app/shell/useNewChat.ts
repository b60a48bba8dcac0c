/** Goes to the chat and has it start a new conversation. */
import { useNavigate } from "react-router";

export function useNewChat(): () => void {
  const navigate = useNavigate();
  return () => {
    void navigate("/app/chat");
    window.dispatchEvent(new CustomEvent("dw:new-chat"));
  };
}
