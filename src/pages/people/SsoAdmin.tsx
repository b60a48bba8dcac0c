/** Single sign-on. */
export default function SsoAdmin() {
  return (
    <div className="page">
      <h1 className="title">Single sign-on</h1>
    </div>
  );
}
