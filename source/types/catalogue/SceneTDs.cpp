// Three-dimensional scenes.
#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"

// Describes points, planes, colours, texture coordinates and viewports for 3D scenes, mostly as
// clusters of single-precision numbers. The colour and point arrays copy the descriptors of their
// elements, typedef included, and so follow changes to them. GetSceneTexturePoint1DTD instead
// spells out an unnamed S and T cluster, which has to be changed separately from
// GetSceneTexturePointTD. GetSceneObjectPathArrayTD relabels its copy "Node Path", which leaves
// the label of the source alone.
CATALOGUE_TD(GetSceneTextAlignmentTD, Typedef("JQSceneTextAlignment.ctl", Cluster("Alignment", Copy(GetSceneTextHorizAlignTD),
             Copy(GetSceneTextVertAlignTD))))
CATALOGUE_TD(GetSceneAttenuationTD, Typedef("JQAttenuationTypeDef.ctl", Cluster("Attenuation", SGL("Constant"), SGL("Linear"),
             SGL("Quadratic"))))
CATALOGUE_TD(GetSceneViewPortTD, Typedef("JQPointAndBoundsTypeDef.ctl", Cluster("ViewPort", I32("X"), I32("Y"), I32("Width"), I32("Height"))))
CATALOGUE_TD(GetSceneTexturePointTD, Cluster("Texture Point", SGL("S"), SGL("T")))
CATALOGUE_TD(GetSceneTexturePoint1DTD, Typedef("JQTextureCoordinateArrayTypeDef.ctl", Array("Texture Coordinates []",
             Cluster(nullptr, SGL("S"), SGL("T")))))
CATALOGUE_TD(GetScenePlaneTD, Typedef("JQPlaneTypeDef.ctl", Cluster("Plane", SGL("A"), SGL("B"), SGL("C"), SGL("D"))))
CATALOGUE_TD(GetSceneColorTD, Typedef("JQRGBAColorTypeDef.ctl", Cluster("Color", SGL("Red"), SGL("Green"), SGL("Blue"), SGL("Alpha"))))
CATALOGUE_TD(GetSceneColor1DTD, Array("Color Array", Copy(GetSceneColorTD)))
CATALOGUE_TD(GetScenePointTD, Typedef("JQ3DPointTypeDef.ctl", Cluster("3D Point", SGL("X"), SGL("Y"), SGL("Z"))))
CATALOGUE_TD(GetScenePoint1DTD, Array("Point Array", Copy(GetScenePointTD)))
CATALOGUE_TD(GetSceneObjectPathArrayTD, Array(nullptr, Cluster(nullptr, Copy(GetJQSceneObject1DTD, "Node Path"))))
